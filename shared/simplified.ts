/** The letters of the folders and documents that the program knows by name, as traditional writing has them. */
const LETTERS = new Map(
  `綱纲 細细 設设 觀观 計计 庫库 劇剧 節节 線线 結结 構构 風风 體体 項项 緒绪 黃黄 開开 寫写 規规 則则 審审 鏡镜 頭头
 對对 標标 資资 場场 調调 脈脉 絡络 發发 視视 覺觉 競竞 點点 終终 聲声 後后 記记 見见 議议 饋馈 簡简 說说 統统
 錄录 筆笔 報报 劃划 單单 圖图 關关 係系 傳传 詞词 臺台`
    .split(/\s+/)
    .map(([traditional = '', simplified = '']) => [traditional, simplified]),
);
const TRADITIONAL = new RegExp(`[${[...LETTERS.keys()].join('')}]`, 'g');

/** 大綱 and 世界觀 are what 大纲 and 世界观 are. */
export const simplified = (name: string): string =>
  name.replace(TRADITIONAL, (letter) => LETTERS.get(letter) ?? letter);

/** 02-人物设定 and 设定集 are what 人物设定 and 设定 are: authors number their folders, and collect in them. */
export const plainName = (name: string): string =>
  simplified(name)
    .replace(/^[0-9]+[\s._、-]*/, '')
    .replace(/集$/, '');

/** Letters that stand in every text, each in one of the two writings alone. */
const IN_TRADITIONAL = /[們個這來說過時會對為還沒開門見頭]/g;
const IN_SIMPLIFIED = /[们个这来说过时会对为还没开门见头]/g;

/** A name or two may be written otherwise than the rest. */
const ENOUGH_LETTERS = 5;

/** Whether a text is in traditional characters; undefined where too little tells. */
export function isTraditional(text: string): boolean | undefined {
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  const lead = count(IN_TRADITIONAL) - count(IN_SIMPLIFIED);
  return Math.abs(lead) < ENOUGH_LETTERS ? undefined : lead > 0;
}
