import type { RoleKind } from '../../shared/records/archive';
import { inBothWritings, simplified } from '../../shared/simplified';
import { withoutLinks } from '../links';
import { inOneWriting } from './oneWriting';

const anyOf = (words: string): string => `(?:${words.trim().split(/\s+/).join('|')})`;
const NUMERAL = '(?:[一二三四五六七八九十百]+|[0-9]+)';

const PART =
  '(?:大|小|双|重要|次要|主要|最终|终极|幕后)?(?:男女主角?|[男女]?主(?:角|人[公翁])|[男女]主|[男女]?配角|[男女]配|[男女][一二三四]号?|反派|龙套|路人|群演)卡?';

/** Sections that hold no people, unless these are described under them: ranks of powers that the heroes meet, and the rest. */
const WITHOUT_PEOPLE = inBothWritings(
  `^(?:${anyOf('对手 劲敌 反派(?:阵营|敌梯|势力|阶梯|团队|档位|集团|组织|谱) 势力 阵营 派系 (?:人物|角色)?关系 背景 附录 设定 备注 目录')}|其他$|第${NUMERAL}档)`,
);

/** Parts of the description of one person. The last ones may also begin a name. */
const PERSON_SECTION = inBothWritings(
  `^(?:${anyOf(`(?:基本|基础|个人|核心|详细)(?:信息|资讯|资料|情况|简介|设定|档案) 一句话 标签 身[份分] 定位
    外貌 外形 外表 形象 长相 性格 个性 气质 能力 技能 修为 武功 金手指 光环 经历 身世 生平 过往 往事
    动机 想要 要什么 怕什么 小动作 随身物 欲望 恐惧 害怕 弱点 软肋 秘密 (?:人物|角色|成长)?弧[光线] 成长 台词 对白 口头禅 金句
    语言 说话 习惯 爱好 高光 名场面 相关 人际 感情线 情感线 优缺点 优点 缺点 童年 少年时 青年时 中年时
    晚年`)}|${anyOf(`姓名 姓氏 名字 名称 真名 本名 原名 代号 化名 别名 艺名 法号 外号 绰号 命名 性别 年龄 称呼 家庭 家世 出身 结局 命运 转折 信念
    执念 信条 人生信条 目标 时间线 关键事件 重要事件 职业 职务 职位 头衔 诉求 种族 境界 灵根 法宝 体质 血脉 称号 喜好 国籍 学历 生日 身高 体重 特点 特征 作用 出场 登场 家人 家庭成员
    前世 今生 重生[前后]`)}$)`,
);

/** A group or a list of people; 陈队 leads one. */
const GROUP = inBothWritings(
  `(?:${anyOf(`角色 人物 成员 家人 家族 的人 名录 名单 档案 索引 一览 总[览表目] 名册 列表 清单 合集 群像 宠物
    们 团 组 (?:..|^[战小大车乐舰卫球军商船探支])队`)}|(?:^|人物|角色|资料|设定|素材|人设|身份)[卡库表])$`,
);

/** What a document says of itself, and what is told of people in general. */
const DOCUMENT = inBothWritings(
  `^(?:${anyOf(`人物 角色 人设 说明 模板 模版 草稿 未命名 新建 参考
    素材 灵感 笔记 备忘 起名 取名 readme`)}|第\\s*${NUMERAL}\\s*[章卷幕集回节部次个阶])|` +
    `^${anyOf(`世界 力量 魔法 武器 道具 组织 门派 主要 次要 全部 全书 本书
      characters? people cast notes? outline untitled`)}$|` +
    `${anyOf(`小传 设定 资料 简介 介绍 说明 规则 规矩 指南 规范 模板 模版 文档 大纲 总纲 年表 时间线
      关系图? 关系网 性格 视角 线 [族家]谱 备选 候选 导出 ..表 统计 对照 安排 顺序 占比 上限 建议 提示 事项 要求 要点
      记录 总结 小结 造型 服化道`)}$`,
  'i',
);

/** Neither two names, nor a count, nor a sentence or the rest of one, is a name. */
const NO_NAME = inBothWritings(
  `^(?:的|与|及|已|暂|其他|[0-9\\s]*$|(?:${NUMERAL}|两|几|多|若干)[人位名个]|[0-9]+[年月日岁])|[，。！？；、…{}%↔→]|.{2}[与及&对].{2}|` +
    `^${anyOf('待定 未定 待补充? 暂定 暂无 无 空')}$`,
);
const LONGEST_NAME = 24;

const NEAR_ONE = anyOf(`妈妈 母亲 爸爸 父亲 父母 老爹 老娘 爷爷 奶奶 外公 外婆 姥爷 姥姥
    哥哥 姐姐 弟弟 妹妹 大哥 大姐 兄弟 姐妹 儿子 女儿 儿媳 女婿 孙子 孙女 孩子 家人 丈夫 老公 妻子 老婆 婆婆 公公 岳父 岳母 丈母娘
    [前现]任 前[夫妻] 前?[男女]友 未婚[夫妻] 叔叔 伯父 舅舅 舅妈 姑姑 姑妈 [小阿]姨 姨妈 婶婶
    闺蜜 朋友 好友 发小 死党 青梅 竹马 同学 室友 同事 邻居 老师 [大二三四小]?师[父傅尊祖叔伯兄姐弟妹娘] 徒弟`);
/** 二叔叔 is somebody's, and 孟婆婆 has a name. */
const WHICH_ONE = '[大小老二三四五六七八九亲干表堂继养曾太远姑舅姨外]?';
const NEAR_ONE_ALONE = inBothWritings(`^${WHICH_ONE}${NEAR_ONE}$`);
/** "爷爷 周满仓" says who somebody is before the name, as "爷爷：周满仓" does. */
const NEAR_ONE_BEFORE = inBothWritings(`^(${WHICH_ONE}${NEAR_ONE})\\s+(?=[\\u4e00-\\u9fff])`);

/** "女主妈妈" is somebody else than the lead. */
const RELATION = `${PART}\\s*的?(?:${NEAR_ONE}|[爸妈爹娘哥姐弟妹](?![^\\s:：（(,，]))`;
const OF_SOMEBODY = inBothWritings(RELATION);

/** "核心主角：" and "恶毒女配·" are labels too, where a name follows. */
const WHICH_PART = `[\\u4e00-\\u9fff]{1,2}(?=${PART}[\\s:：·]+\\S)`;

/** "配角A：" before a name. A letter alone tells people of one part from each other. */
const ROLE_LABEL = inBothWritings(
  `^(?!${RELATION})(?:${WHICH_PART})?(${PART})([A-Za-z0-9](?![A-Za-z0-9])|[甲乙丙丁一二三四五六七八九十](?=\\s*(?:[:：（(]|$)))?\\s*(?:[:：,，]|[·•|｜\\-—–_/／]+)?\\s*`,
);
const PART_ALONE = inBothWritings(`^${PART}$`);

/** What kind of document 人物小传 and 角色表 are. */
const KIND_OF_DOCUMENT = anyOf('档案 设定 人设 资料 简介 介绍 小传 名[单录] 一览 总?[卡库表]');
const AS_DOCUMENT = inBothWritings(`(?<=..)${KIND_OF_DOCUMENT}$`);
export const subjectOf = (name: string): string => name.replace(AS_DOCUMENT, '');

const PART_OF_MANY = inBothWritings(
  `^[\\u4e00-\\u9fff]{0,2}${PART}(?:们|人物|角色|阵营|团队)?${KIND_OF_DOCUMENT}?$`,
);

/** "主角光环" tells of a lead, and names nobody. */
export const holdsNobody = (title: string): boolean =>
  WITHOUT_PEOPLE.test(title) ||
  (ROLE_LABEL.test(title) && PERSON_SECTION.test(title.replace(ROLE_LABEL, '')));
export const isGroup = (title: string): boolean => GROUP.test(title);
export const isPersonSection = (title: string): boolean => PERSON_SECTION.test(title);

const WORDS_OF_NOBODY = [NO_NAME, GROUP, DOCUMENT, PERSON_SECTION, WITHOUT_PEOPLE, PART_ALONE];

export const isPersonName = (text: string): boolean =>
  text !== '' && text.length <= LONGEST_NAME && !WORDS_OF_NOBODY.some((words) => words.test(text));

const SURNAME =
  `(?:[赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严金魏陶姜戚谢邹柏窦章苏潘葛范彭鲁韦马苗方俞任袁柳鲍史唐费廉岑薛雷贺倪汤滕殷
    罗毕郝邬安常于傅卞齐康伍余顾孟黄萧尹姚邵湛汪祁毛狄戴宋庞熊纪舒屈项祝董梁杜阮蓝闵季贾江郭梅林钟徐邱骆高夏蔡田樊胡凌霍虞柯卢莫裘缪丁邓郁杭洪崔龚程
    裴陆荣翁荀甄封靳段焦侯仇甘厉武刘詹叶郜黎薄白蒲赖卓屠乔闻莘翟谭姬冉桑桂牛燕尚温庄晏柴瞿阎慕茹艾容易慎戈廖耿寇聂敖冷辛阚简曾沙丰关游权岳年佘佟]
    |欧阳|上官|司马|诸葛|慕容|夏侯|皇甫|尉迟|公孙|令狐|宇文|东方|独孤|南宫|司徒)`.replace(
    /\s/g,
    '',
  );
/** 王府 and 何家湾 are places, and 高冷 is nobody. */
const NO_USUAL_NAME =
  /^(?:.[国室城宫朝军山江河湖家毛发]|.家.*|.*[府门帮族派营号部湾村镇屯寨堡岛]|温[柔和]|高冷|安静|严[肃厉])$/;
const USUAL_NAME = new RegExp(
  `^(?:[老小]?${SURNAME}\\p{Script=Han}{1,2}|[老小]${SURNAME}|阿\\p{Script=Han}|\\p{Script=Han}+(?:·\\p{Script=Han}+)+)$`,
  'u',
);
/** Whether nobody takes it for anything else: 林晚, 老郑, 阿桂. Other names may as well be words. */
export function isUsualName(text: string): boolean {
  const name = inOneWriting(text);
  return USUAL_NAME.test(name) && !NO_USUAL_NAME.test(name) && isPersonName(text);
}

const HEADING_NUMBER =
  /^(?:[（(]?(?:[一二三四五六七八九十百]+|[0-9]+(?:\.[0-9]+)*)\s*[、.．)）]|[0-9]+(?:\.[0-9]+)*(?=[\s_-])|[0-9]+号[:：]|[①-⑳])[\s_-]*/;

/** Nobody's name stands behind so much text. */
const LONGEST_HEADING = 200;

/** Authors write the same titles again and again, and each is read at every look. */
function remembered<T>(read: (text: string) => T): (text: string) => T {
  const known = new Map<string, T>();
  return (text) => {
    const found = known.get(text) ?? read(text);
    if (known.size > 5000) known.clear();
    if (text.length <= LONGEST_HEADING) known.set(text, found);
    return found;
  };
}

/** How scripts number their people: "C01 沈知意", "CHAR_01：沈知意", "沈知意（C01）". T800 is a name. */
const PERSON_ID = /(?<![A-Za-z0-9])[A-Za-z]{1,4}[-_]?0?[0-9]{1,2}(?![0-9])/.source;
const PERSON_IDS = new RegExp(
  `[（([]${PERSON_ID}[)）\\]]\\s*|${PERSON_ID}[\\s:：.,，·•|｜\\-—–_]*(?=\\p{Script=Han})`,
  'gu',
);

/** A heading without numbers and without marks of Markdown. */
export const plainTitle = remembered((title) =>
  withoutLinks(title.slice(0, LONGEST_HEADING))
    .replace(/[*`~]+/g, '')
    .replace(/^\s*【([^】]*)】/, '$1：')
    .replace(/【([^】]*)】/g, '（$1）')
    .replace(/^(?:[0-9](?=\p{M})|[\p{S}\p{M}\p{Cf}\s])+|(?:\p{S}[\p{M}\p{Cf}\s]*)+$/gu, '')
    .replace(HEADING_NUMBER, '')
    .replace(PERSON_IDS, '')
    .trim(),
);

/** 陈默小传 and "陈默 人物小传" are about 陈默. */
const DOCUMENT_WORD = inBothWritings(
  /(?<=..)的?(?:(?:人物|角色)?(?:小传|档案|设定|资料|简介|介绍)|(?:人物|角色)卡片?)$/,
);
const withoutDocumentWord = (text: string): string => text.replace(DOCUMENT_WORD, '').trim();

/** "陈默 · 快递员" and "人物卡-陈默" have two parts, "洛恩·艾什" and "AX-7-A" are one name. */
function partsOf(text: string): string[] {
  const parts = text.split(/\s*[|｜]\s*|\s*——\s*|\s+[·•\-—–/／]+\s+/);
  return parts.flatMap((part) => {
    const pieces = part
      .split(/[·•—–/／]+|(?<![A-Za-z0-9])[-_]+|[-_]+(?![A-Za-z0-9])/)
      .map((piece) => piece.trim());
    return pieces.every(isPersonName) ? [part.trim()] : pieces;
  });
}

const trimmed = (text: string) => text.trim();

/** "本名石磊" and "字子瞻" say which name follows. */
const NAME_WORD = inBothWritings(
  /^(?:[真本原大小]名|[代外绰法]号|化名|别名|艺名|字|号)[\s：:]*(?=\S)/,
);

const BRACKETS = /[（(]([^）)]*)[）)]/g;

function kindOf(text: string): RoleKind | undefined {
  if (/主角|主人[公翁]|[男女]主|[男女]一/.test(text)) return 'lead';
  if (/反派|宿敌/.test(simplified(text))) return 'villain';
  return /配|[男女][二三四]/.test(text) ? 'support' : undefined;
}

export interface PersonHeading {
  /** Whom it names, none when it tells only of a part, a group or a document. */
  readonly names: readonly string[];
  readonly title?: string;
  /** What stands in brackets behind the name: a position, or another name. */
  readonly notes: readonly string[];
  readonly kind?: RoleKind;
  /** Whether it says what part somebody plays: "主角：陈默", or "主角" alone, with the people below it. */
  readonly isLabelled: boolean;
}

export const isPart = (text: string): boolean => PART_ALONE.test(text);

/** 妹妹 and 师父 are told only by what they are to somebody else. */
export const isNearOne = (text: string): boolean => NEAR_ONE_ALONE.test(text);

const NAMES_PART = inBothWritings(PART);

/** The part that is told of somebody: "28 岁，女主" does, "男主、女主的师父" and "沈渡（男主）的师父" are somebody else. */
export const partIn = (text: string): RoleKind | undefined =>
  text
    .slice(0, LONGEST_HEADING)
    .replace(BRACKETS, '')
    .split(/[，,；;/／|｜·•（(]/)
    .map((piece) => piece.split(/[、\s]+/).filter((word) => NAMES_PART.test(word)))
    .filter((words) => words.every(isPart))
    .flat()
    .map(kindOf)
    .find(Boolean);

/** What the people below a heading play, or those in a document, when its name says nothing else. */
export function partOfMany(title: string): RoleKind | undefined {
  const text = plainTitle(title);
  return PART_OF_MANY.test(text) ? kindOf(text) : undefined;
}

/** What ends a name: a comma, or an age as in "沈知意 26岁". */
const BEHIND_NAME = inBothWritings(`[,，]|\\s+(?=(?:[男女]\\s*)?${NUMERAL}\\s*岁)`);

const SEX_OR_AGE = inBothWritings(
  `^(?:[男女]|[0-9]+|${NUMERAL}\\s*岁|[待未暂]定|暂名|已.{1,2}|新[增加]|[待要]改)$`,
);
const isTold = (note: string) => note !== '' && !SEX_OR_AGE.test(note);

/** Most words for what somebody does end in one for people. */
const OCCUPATION = inBothWritings(
  `(?:[员师长生者手客官匠商兵警工士主家人女副队柜头贩医探任告犯军卫相监裁理授快练尚]|${PART}|${NEAR_ONE})$`,
);
/** What stands in brackets may as well be another name, or a remark of the author's. */
export const isPosition = (note: string) => OCCUPATION.test(note) && !isUsualName(note);

/** "（女主，28岁，离婚律师）": the part is told apart from the position. */
const positionIn = (told: readonly string[]): string | undefined =>
  told.find((text) => !isPart(text)) ?? told[0];

/** What a heading, or the name of a document, says of a person. */
export function readPersonHeading(heading: string): PersonHeading {
  const text = plainTitle(heading).replace(NEAR_ONE_BEFORE, '$1：');
  const [labelText = '', label, letter] = ROLE_LABEL.exec(text) ?? [];
  const rest = text.slice(labelText.length).replace(/\p{So}/gu, '');
  const notes = Array.from(rest.matchAll(BRACKETS), ([, note = '']) => note);
  const [note = ''] = notes;
  const outside = rest
    .replace(BRACKETS, '')
    .replace(/[（(].*$|[）)]|[？！?!]+$|。.*$/gs, '')
    .trim();
  // "配角A：老刑警（陆崇山）" and "主角（苏禾）" have the name in brackets, "薇拉（猎队领队）" the position.
  const isNameInBrackets =
    Boolean(label && note.trim() && (letter || !outside)) ||
    (isUsualName(note) && isPosition(outside));
  const ends = isNameInBrackets ? /\s[·•]|[|｜/,，]/ : /[·•|｜/,，]/;
  const told = note.split(ends).map(trimmed).filter(isTold);
  const [called = '', ...further] = outside.split(BEHIND_NAME).map(trimmed);
  const [first = '', ...others] = called.split(/[:：]/).map(trimmed);
  const beforeColon = partsOf(first).map(withoutDocumentWord).filter(isPersonName);
  const behind = others.flatMap(partsOf).filter(isPersonName);
  // "女主妈妈：李秀兰" and "闺蜜：唐果" have a name behind the colon, "宿敌 卡恩：剑圣" before it.
  const isRelation =
    first.search(OF_SOMEBODY) === 0 ||
    isNearOne(first) ||
    (isPosition(first) && behind.some(isUsualName));
  const relation = behind.length > 0 && isRelation ? first : undefined;
  const outsideBrackets = beforeColon.length > 0 && !relation ? beforeColon : behind;
  const names = isNameInBrackets ? [positionIn(told) ?? ''].filter(isPersonName) : outsideBrackets;
  const behindName = [...names.slice(1), ...further].filter(
    (text) => isTold(text) && !isUsualName(text),
  );
  const title = isNameInBrackets
    ? outside
    : (positionIn(told.filter(isPosition)) ?? relation ?? positionIn(behindName));
  const played = called.replace(OF_SOMEBODY, '');
  const toldKind = kindOf(played) ?? further.map(partIn).find(Boolean);
  const kind = label ? kindOf(label) : (toldKind ?? partIn(notes.join('，')));
  return {
    names,
    notes: (isNameInBrackets ? [outside] : told)
      .map((one) => one.replace(NAME_WORD, ''))
      .filter((one) => !isPart(one) && isPersonName(one)),
    isLabelled: label !== undefined && (names.length > 0 || rest === ''),
    ...(title && { title }),
    ...(kind && { kind }),
  };
}

/** What a heading says of each person whom it names: "刘得中、杨金吾" are two. */
export const readPersonHeadings = remembered((heading): readonly PersonHeading[] => {
  const text = plainTitle(heading);
  const [label = ''] = ROLE_LABEL.exec(text) ?? [];
  const parts = text.slice(label.length).split(/、(?![^（(]*[）)])/);
  const people = parts.map((part) => readPersonHeading(label + part));
  return people.every(({ names }) => names.length > 0) ? people : [readPersonHeading(heading)];
});

/** Whom a heading names. */
export const namesIn = (heading: string): readonly string[] =>
  readPersonHeadings(heading).flatMap(({ names }) => names.slice(0, 1));
