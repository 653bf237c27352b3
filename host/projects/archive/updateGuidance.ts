import {
  DOMAIN_VIEW_PAGE_IDS,
  DOMAIN_VIEW_PAGE_LABELS,
  listLimitOf,
  OVERVIEW_HERO_FIELD_SPECS,
  OVERVIEW_VIEW_FIELD_IDS,
  PAGE_SECTION_SPECS,
} from '../../../shared/pageViews';
import { TODO_PAGES } from '../../../shared/records/archive';
import { PROJECT_SITE_BLOCK_INFO } from './replyBlocks';
import { SITEMAP_TITLE } from './sitemap';
import { MAX_DOMAIN_TODOS, MIN_DOMAIN_TODOS, TODO_SCOPES } from './todos';
import { exampleReport } from './updateExample';

const enumerate = (items: readonly string[]) => items.join('、');

const ALLOWED_SECTION_IDS = DOMAIN_VIEW_PAGE_IDS.map(
  (page) =>
    `${DOMAIN_VIEW_PAGE_LABELS[page]}：${enumerate(PAGE_SECTION_SPECS[page].map(({ id }) => id))}`,
).join('；');

const renderFieldSpecs = () =>
  OVERVIEW_HERO_FIELD_SPECS.map(({ id, label, guidance, exclude, maxChars }) => {
    const bound = maxChars > 0 ? `最多 ${maxChars} 字` : '不限';
    return `- ${id}（界面行名「${label}」）：${guidance}；${exclude}；${bound}。`;
  });

const renderSectionSpecs = () =>
  DOMAIN_VIEW_PAGE_IDS.flatMap((page) => [
    `${DOMAIN_VIEW_PAGE_LABELS[page]}页：`,
    ...PAGE_SECTION_SPECS[page].map(({ id, label, guidance, writer, maxItems }) => {
      const author = writer === 'script' ? '脚本算，你不用写' : '由你写';
      const bound = maxItems
        ? `；最多 ${maxItems} 条，每条最多 ${listLimitOf(id).maxChars} 字`
        : '';
      return `  - ${id}（界面区块名「${label}」）：${guidance}；${author}${bound}。`;
    }),
  ]);

const numbered = (...lines: string[]) => lines.map((line, index) => `${index + 1}. ${line}`);
const listed = (...lines: string[]) => lines.map((line) => `- ${line}`);

const TOOL_CHANNEL =
  '要看某一行或某个字段的完整值，用 sitemap 里的 path 调 `inkloom_project_site_read`，只读那一块；要改总档，用 `inkloom_project_site_update` 的 `edits` 按 path 提交增量，宿主按身份合并，没提到的行原样保留，例如 `{"edits":[{"path":"/archive/characters/roles[洛恩]","op":"merge","value":{"arc":"敢过河了"}},{"path":"/archive/plot/lines","op":"append","value":{"volumeId":"vol1","name":"父亲的债"}}]}`。整份给出的人物、规则和卷列表不能漏掉已有的行，要去掉的行在 `edits` 里用 delete 删除。这些内容一律不写进最终回复正文，也不要附 `inkloom-project-site` 代码块。';
const BLOCK_CHANNEL = `宿主没有提供总档更新工具时，在最终回复的最末尾附一个以 \`\`\`${PROJECT_SITE_BLOCK_INFO} 开头的代码块；宿主会在本轮结束时把它从回复里取走，合并进项目总档。`;

const TASKS = numbered(
  '读出作品身份：书名、题材标签、故事线（概览上显示的就是这三项）；一句话定位和文风 DNA 也要读，写进总档，只是概览不显示。',
  '沿着 sitemap 逐行校正四个页面的语义：世界观（settings）、人物谱系（characters）、剧情大纲（plot）、正文（manuscript）；程序给的只是初稿，只动本轮真正变化的行和字段。',
  '决定概览、世界观、人物谱系、剧情大纲、正文五个页面的装配：区块的先后、头卡的字段、列表区块最多显示几条（区块不能隐藏，永远都在）。',
  '提出下一步待办：3 到 4 条，分近期和全项目两组。',
);

const CONSTRAINTS = listed(
  '没有的内容就不写那个键，不要填「未登记」「待定」「无」之类的占位值。',
  'storyLine 和 styleDna 只从本轮对话和项目文件里能看到的内容来；看不到就两个键都不写。',
  `view 里每页 sections 的 id 只能取自：${ALLOWED_SECTION_IDS}。按页取用，不要跨页混用，其余 id 会被丢掉。`,
  `头卡 hero 的 fields 只能取自：${enumerate(OVERVIEW_VIEW_FIELD_IDS)}。`,
  'limit 只能写在 todos 和 changes 上，取 1 到 50 的整数。',
  '区块没有显示或隐藏的开关：一页的所有区块都在，空的区块显示自己的空状态；你只决定顺序、条数和头卡字段。',
  '四个页面的语义放在总档的四个页面键下：settings（世界观）、characters（人物谱系）、plot（剧情大纲）、manuscript（正文）；对照 sitemap 逐行校正程序的初稿。',
  '只提交真正变化的行和字段，没提到的行宿主会原样保留，所以不要整份重写列表；先通过 sitemap 或读取工具看到当前的值，再在它的基础上改，不要凭记忆写。',
  '文档名尽量符合模板约定：剧情库用「卷N-卷纲.md」「卷N-幕M-<幕名>.md」「卷N-需求brief.md」，设计库的地图文档名里带「地图」或「地理格局」；已有文档因为不合约定而让结构读错时，可以改文件名（只改名，不动内容），并在同一轮里说明哪些文件换了名字；拿不准就不改。',
  'view 对 overview、settings、characters、plot、manuscript 五页各写一项，每项给出该页完整的区块 id，先后就是页面的先后。',
  'profile.sources 用文件（相对路径）和标题成对写明每条语义的出处；同一条在几个文件里说法不一时，把出处都列上，不要只挑一个。',
  `todos 一共 ${MIN_DOMAIN_TODOS} 到 ${MAX_DOMAIN_TODOS} 条，两组合计；scope 只能取 ${enumerate(TODO_SCOPES)}：short 是你在本次对话里给出的近期建议，long 是整个项目还缺的东西，与哪次对话无关。`,
  `short 排在前面；short 不足 ${MIN_DOMAIN_TODOS} 条时，用 long 补到 ${MIN_DOMAIN_TODOS} 条以上。`,
  '每条待办配一句 prompt：带进对话输入框就能直接开工的一句指令；想不出来就不写这个键，页面会用 label 代替。',
  `targetPage 只能取 ${enumerate(TODO_PAGES)}；拿不准就不写，页面就不提供跳转。`,
);

const COVER = listed(
  '封面定下来以后，它是项目里的一个图片文件，放在你所用技能规定的位置（例如「成品/封面/书名-v1.png」），工具参数里带上 `cover`，值是用正斜杠写的项目内相对路径；图片是 `image_generate` 生成的，还是用文件工具拼的、选的都可以，只要它是项目里的图片文件。',
  '概览的封面位会立刻显示这个路径下的图片；宿主只核对路径，不搬动文件。',
  '作者想换封面时，做一张新图，再提交一次 `cover`，新图替换旧封面。',
  '作者指定现有的图片当封面（例如「把刚才那张放到封面位」）时，直接提交一次那张图的路径，不用重新做图。',
  '其他任何一轮都不要带 `cover`，纯提问、闲聊和只读查看更不要带；当前封面会保持不变。',
);

const SETTINGS = listed(
  'rules 由你定稿：程序按设计库的标题层级切出的主规则（一级标题）和子规则（二级标题）只是初稿，本轮新写的文档到结束时自动加进来，不要为它另加行；误当成规则的条目（例如地图文档）可以删，顺序可以改；要重写 rules 就给出改后完整的主规则列表，否则沿用初稿；每条主规则写 note（一句话），每条子规则写 note（标题下的第一段），有完整正文时再写 detail（与 note 相同就不写）。',
  '设计库的地图文档（鸟瞰、势力分区、地标、命名框架）归世界地图 map，历史文档（时代和事件）归世界历史 history，都不是正典设定：地图文档读进 map 的 regions、factions 和 links，历史文档读进 history 的 timeline，并从 rules 里删掉对应条目（重写 rules 时给出删后完整的列表，免得页面上出现两遍）。',
  'map.state 取 has 或 none；只有 has 时才写 summary、regions、factions 和 links。',
  'map.summary 用一句话说清整个世界的格局；说不清就不写这个键。',
  'map.factions 每条写 key（稳定的势力短键）和 label（势力名），note 可选；key 定了就不再改，regions 和 links 都引用它。',
  'map.regions 每条写 key（稳定的分区短键）、name（分区名）、note（一句话，可选）、faction（所属势力的 key，必须来自 map.factions；不属于任何势力就不写）和 landmarks（可选）。',
  '每个地标写 name 和 kind，kind 只能取 city（城市）、shrine（圣地）、ruin（遗迹）、site（地点）、pin（标记）；note（一句话）和 status（canon 正典或 idea 构思）可选。',
  'map.links 每条写 from 和 to（都必须是已有分区的 key）、type（关系种类，可选）和 status（canon 或 idea，可选）。',
  '不写坐标，也不写颜色值：页面按势力的先后从预设色板取色。',
  '不编造地标和势力：分区的 faction 和 links 的两端都只能引用已经写下的 key。',
  'history.state 取 has 或 none；只有 has 时才写 timeline，每条写 at（时间点）和 text（说明）。',
  '书里没有分区势力或没有世界历史时，那一部分只写 state 为 none，不写别的键，不编造分区、势力、地标和历史。',
);

const CHARACTERS = listed(
  'characters.roles 由你定稿：程序按人物库的标题层级拆出人物（单人文档取根标题里的名字，索引文档取三级标题），只是初稿；要认得三种常见写法：一人一份文件、标题里名字写在分隔符后面（通常也就是文件名），索引文档每个三级标题一个名字，以及文档里的表格、人物列里也列着人；程序不从表格里找人，由你补上；重写 roles 时给出完整列表，并保留初稿里的每一个名字。',
  '标题里的「主角」「角色库」「一次性角色」这类归类词不是名字，要取人物真正的名字（例如「主角 · 洛恩」取「洛恩」）。',
  '每条写 kind，四档里取一个：lead（主角）、support（配角）、villain（反派）、idea（构思）。',
  '每条写 status：canon（已写进正文）或 idea（还只在大纲里）。',
  '每条可以写 arc（一到三句话的人物弧光）；没有就不写。',
  '每条可以写 relations，每项写 target（最终人物列表里的名字）、type（关系种类）和 status（canon 或 idea）。',
  'characters.factions 每条写 key（阵营短键）、label（阵营名）和 members（只取最终人物列表里的名字，不编造）；没有阵营就不写这个键。',
  '人物改了名，就用 edits 改原来那一行的 name（path 里写旧名），不要另加一行；总档里别处的句子写到旧名的，也一起改。',
  '作者要改谁的归类、要删掉谁，人物文档也一起改：两边不一致时以文档为准。',
  '不写坐标：关系图的节点位置和阵营方框由程序计算，你只负责归类、关系和分组。',
);

const PLOT = listed(
  'plot.volumes 由你判断：程序按文档标题里的「卷N」归组，只是初稿；同一卷被拆成几条、或几卷混在一起时，可以合并、拆分、调整先后，并把卷名写进 subtitle；重写过的卷要原样带着它的 id，程序才能按 id 补回这一卷的幕和文档。卷和幕换了次序，id 也不变，所以第几卷、第几幕看 sitemap 里 path 后面的名字，不看 id 里的数字。',
  'docs 是这一卷的文档（卷纲、brief 等），不是幕。',
  'acts 是幕：程序已经给幕文档编好了号（形如「幕1-1」「幕1-2」，先卷后幕），你补每幕的说明和章号。',
  '每卷写 subtitle（卷名）、goal（卷目标）、enemy（卷级敌人）和 climax（卷末兑现）；哪项写不出来就不写哪项。',
  '每幕写 note（这一幕的目标，一句话）和 chapters（所含章号，例如「第 1-5 章」），只按文档里读到的写，不编造。',
  'plot.lines 放每卷的剧情线，每条写 volumeId（卷骨架里的 id）、name（线名）、kind（main 主线或 sub 支线）、summary（一两句话）和 fores（这条线上的伏笔行）。',
  '每行伏笔写 id、title、inChapter（写成「第 3 章 埋设」）、outChapter（写成「第 18 章 回收（计划）」）和 overdue（是否逾期）；章号只按文档里读到的写。',
  'plot.foreshadows 放每个伏笔的完整档案：id（与剧情线里的相同）、title、state（overdue 逾期、progress 进行中、planned 计划中）、inChapter、outChapter、content、line（挂在哪条剧情线上）、relatedSetting（相关的世界设定名）和 advice（处理建议）。',
  '剧情线挂在卷上，伏笔挂在剧情线上；章号必须来自正文里已有的章，不编造章、幕、文档和卷。',
);

const MANUSCRIPT = listed(
  'manuscript.chapter：程序给出当前章的 number、title 和 wordCount；你补 title（章名）、status（done 已定稿，writing 进行中）和 pending（待审的改动，每项写 label 和 count）。',
  '章名从「章纲」文件夹里章纲文档的标题读（例如 `章纲/ch002-章纲.md` 的标题），按章号对应；找不到就不写这个键，页面会显示文件名。',
  '只有当前章的 title、status 和 pending 写进 chapter；其他章的章名和状态写进 chapterIndex。',
  'manuscript.chapterIndex：程序给出完整的章节列表（number 和 title，没找到章名时 title 为空）；你按章号补 title（来自章纲）和 status（done 或 writing），不增加章，也不改章号。',
  '章号必须来自程序给的列表，不编造章。',
);

/** How the agent of a novel reports on the archive: all ids and limits are those that survive. */
export function buildProjectSiteUpdateGuidance(useTool = true): string {
  return [
    `任务：更新这部作品的总档。先看上下文里的「${SITEMAP_TITLE}」，它列出 5 个页面、每页固定的区块，以及当前每一行的 path、已填和缺少的字段。`,
    useTool ? TOOL_CHANNEL : BLOCK_CHANNEL,
    '',
    '你只做这几件事：',
    ...TASKS,
    '',
    '硬约束：',
    ...CONSTRAINTS,
    '',
    '封面（挑好封面了才写，别的轮不要写）：',
    ...COVER,
    '',
    '每个字段该写什么、写多长（照它填，不要串门）：',
    ...renderFieldSpecs(),
    '',
    '每个区块装什么：',
    ...renderSectionSpecs(),
    '',
    '## 世界观页要补的语义（settings）',
    ...SETTINGS,
    '',
    '## 人物谱系页要补的语义（characters）',
    ...CHARACTERS,
    '',
    '## 剧情大纲页要补的语义（plot）',
    ...PLOT,
    '',
    '## 正文页要补的语义（manuscript）',
    ...MANUSCRIPT,
    '',
    '工具参数的对象形状（只作为参数内容，不要原样写进回复）：',
    '```json',
    JSON.stringify(exampleReport, null, 2),
    '```',
  ].join('\n');
}
