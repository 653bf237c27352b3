import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ProjectRecord } from '../shared/records/project';

/** A work that lies in the folder and has no records yet. */
export function workIn(folderPath: string, id = 'wudu'): ProjectRecord {
  const now = new Date().toISOString();
  const names = { id, name: '雾渡', description: '' };
  return { ...names, createdAt: now, updatedAt: now, scene: 'novel', folderPath };
}

/** The documents of a work: their text by their path in the project folder. */
export type Documents = Readonly<Record<string, string>>;

export async function writeDocuments(folder: string, documents: Documents): Promise<void> {
  const folders = new Set(Object.keys(documents).map((path) => dirname(join(folder, path))));
  for (const path of folders) await mkdir(path, { recursive: true });
  for (const [path, text] of Object.entries(documents)) await writeFile(join(folder, path), text);
}

const PARAGRAPH =
  '雾从河面上漫过来的时候，洛恩正在数桥上的石狮子。数到第七个，灯灭了，桥那头有人喊他的名字。\n\n';

/** A novel in the forms that authors keep: state, settings, people, outline and chapters. */
export function novelDocuments(chapterCount: number): Documents {
  const chapters = Array.from({ length: chapterCount }, (_, index) => {
    const number = index + 1;
    const heading = `第${number}章 渡口${number}`;
    return [`正文/${heading}.md`, `# ${heading}\n\n${PARAGRAPH.repeat(40)}`];
  });
  return {
    '状态.md':
      '# 状态\n\n| 项 | 值 |\n| --- | --- |\n| book_name | **雾渡长河** |\n| one_line | 守桥人替河还债 |\n\ngenre: 玄幻 · 群像\n',
    '设计库/世界规则.md':
      '# 河的规矩\n> producer: plot\n> 消费：世界\n\n过河要留一样东西。\n\n## 留下的东西不能要回\n一旦离手，便归河。\n\n## 夜里不渡人\n灯灭以后，桥不认人。\n守桥人除外。\n',
    '设计库/世界地图.md': '# 北岸与南岸\n两岸相望。\n',
    '人物库/角色库.md':
      '# 角色库\n\n### 主角：洛恩\n身份：守桥人\n动机：替父亲还债\n弧光：从守桥到过河\n\n### 薇拉（摆渡人 · 情感锚点）\n\n### 反派A：老船主（陆崇山）\n目标：买下整条河\n',
    '人物库/卡恩.md': '# 卡恩\n\n- **身份**：灯匠\n- **动机**：找回自己的影子\n',
    '剧情库/卷1-卷纲.md':
      '# 卷1 · 卷纲\n\n## 目标\n守住第一座桥。\n\n## 伏笔清单\n- 第七只石狮子\n- 河底的灯\n',
    '剧情库/卷1-幕1-灯灭.md': '# 卷1 · 幕1 灯灭\n桥上的灯第一次熄灭。\n',
    '剧情库/卷1-幕2-债主.md': '# 卷1 · 幕2 债主\n老船主上门。\n',
    '剧情库/卷2-卷纲.md': '# 卷2 · 卷纲\n过河的人回来了。\n',
    ...Object.fromEntries(chapters),
  };
}

/** A short drama with the usual files of a script package. */
export const dramaDocuments: Documents = {
  '00-创作总表.md': '# 夜班电梯\n',
  '01-市场定位.md': '# 平台与受众\n竖屏短剧，夜间观看。\n\n## 规格\n60 集，每集 80 秒。\n',
  '03-故事核.md': '# 一句话\n电梯每晚多停一层。\n',
  '03-人物关系与人物卡.md':
    '# 人物关系与人物卡\n\n## 1. 林晚\n归类：主角\n身份：夜班保安\n\n## 2. 周浔\n归类：反派\n身份：物业经理\n',
  '04-分集卡点表.md': '| 集 | 事件 |\n| --- | --- |\n| 1 | 多出来的一层 |\n',
  '05-剧本/EP001.md': '# 第1集\n电梯停在十三层半。\n',
  '07-审稿/EP001-审稿.md': '结论：通过\n',
};
