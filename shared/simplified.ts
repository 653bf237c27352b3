import { groupBy } from './groupBy';

/** Letters of the words that the program looks for, each behind the one that Taiwan or Hong Kong writes for it. */
const LETTERS: ReadonlyMap<string, string> = new Map(
  Array.from(
    `設设觀观庫库劇剧綱纲細细節节與与闆板認认項项兩两稱称頭头職职業业動动機机標标訴诉麼么線线長长員员單单錄录傳传歸归類类構构雙双終终極极號号龍龙對对勁劲敵敌
     陣阵營营勢势階阶團团隊队檔档組组織织譜谱係系關关備备註注礎础個个箇个詳详資资況况簡简話话簽签氣气質质為为環环經经歷历過过隨随懼惧點点軟软祕秘臺台詞词禪禅
     語语說说習习慣惯愛爱場场際际優优時时別别齡龄結结運运轉转執执條条間间鍵键覽览總总寵宠們们戰战車车樂乐艦舰衛卫軍军參参靈灵筆笔記记門门書书紹绍規规則则範范
     圖图網网視视選选導导統统計计順顺議议幾几補补暫暂無无媽妈親亲爺爷兒儿現现嬸婶閨闺發发髮发黨党馬马學学鄰邻師师歲岁狀状態态題题調调風风鏡镜覺觉脈脉絡络聯联
     衝冲預预開开審审論论紅红裏里裡里創创寫写給给來来還还徑径夾夹沒没緒绪產产絕绝獲获難难輪轮復复複复見见報报舊旧廢废冊册體体黃黄軸轴聲声競竞饋馈劃划畫划腳脚
     攝摄辦办變变萬万請请問问確确這这樣样謝谢進进繼继續续誤误誌志應应齊齐並并煩烦幫帮實实處处隱隐務务會会獨独檢检驗验證证証证評评許许準准啟启須须戶户遺遗錯错
     險险數数讓让凍冻內内專专潤润銜衔佔占採采沖冲後后著着麽么綫线録录羣群爲为説说衞卫産产啓启敎教慾欲訊讯籤签藝艺綽绰種种寶宝國国
     徵征孫孙養养櫃柜販贩醫医監监練练崗岗誰谁編编紀纪乾干幹干遠远`.matchAll(/(\S)(\S)/g),
    ([, traditional = '', plain = '']) => [traditional, plain],
  ),
);
const TRADITIONAL = new RegExp(`[${[...LETTERS.keys()].join('')}]`, 'g');

/** 第貳章 and 卷壹 are numbered as bills are. In other places the same letters are words, and names. */
const OF_BILLS = '壹贰貳叁參参肆伍陆陸柒捌玖拾佰仟';
const OF_BOOKS = '一二二三三三四五六六七八九十百千';
const BILLED = new RegExp(`[${OF_BILLS}](?<=[第卷][零${OF_BILLS}]{1,9})`, 'g');
export const inPlainNumbers = (text: string): string =>
  text.replace(BILLED, (letter) => OF_BOOKS.charAt(OF_BILLS.indexOf(letter)));

/** For what is only compared: 大綱 and 世界觀 are what 大纲 and 世界观 are. Each letter keeps its place. */
export const simplified = (text: string): string =>
  inPlainNumbers(text).replace(TRADITIONAL, (letter) => LETTERS.get(letter) ?? letter);

/** What a search compares: neither case nor writing matters. */
export const searched = (text: string): string => simplified(text.trim().toLowerCase());

const OTHER_WRITINGS = groupBy([...LETTERS.keys()], simplified);
const allWritingsOf = (text: string): string =>
  text.replace(/./gsu, (letter) => [letter, ...(OTHER_WRITINGS.get(letter) ?? [])].join(''));

/** For what is cut, and goes on as its author writes it: the pattern finds its words in both writings. */
export function inBothWritings(pattern: string | RegExp, flags?: string): RegExp {
  const written = new RegExp(pattern, flags);
  const source = written.source.replace(/\\.|\[(?:\\.|[^\]\\])*\]|\p{Script=Han}/gsu, (part) => {
    const all = allWritingsOf(part);
    return part.length > 1 || all === part ? all : `[${all}]`;
  });
  return new RegExp(source, written.flags);
}

/** 02-人物设定 and 设定集 are what 人物设定 and 设定 are: authors number their folders, and collect in them. */
export const plainName = (name: string): string =>
  simplified(name)
    .replace(/^[0-9]+[\s._、-]*/, '')
    .replace(/集$/, '');
