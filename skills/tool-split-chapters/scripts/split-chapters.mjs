#!/usr/bin/env node
// Splits the TXT files of one book into chapters, and writes a package of indexes beside them.
// Standard output holds one JSON object and nothing else; messages go to standard error.
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';

const NUMERAL =
  '[0-9０-９零〇一二两兩三四五六七八九十百千万萬廿卅壹贰貳叁參肆伍陆陸柒捌玖拾佰仟]{1,9}';
const LONGEST_HEADING = 50;
const TIERS = { standard: 30, deep: 20, outline: 40 };

// ---------------------------------------------------------------------------------- the command

function readOptions(args) {
  const options = { inputs: [], out: '', title: '', referenceBookId: '', cleanOut: '' };
  const names = { '--out': 'out', '--title': 'title', '--clean-out': 'cleanOut' };
  names['--reference-book-id'] = 'referenceBookId';
  for (let i = 0; i < args.length; i++) {
    const name = args[i];
    if (name === '--json') continue;
    if (name === '--clean') options.clean = true;
    else if (name === '--dry-run') options.dryRun = true;
    // A book or a file may be called "--out": the value is taken as it stands.
    else if (name === '--input') options.inputs.push(args[++i] ?? '');
    else if (names[name]) options[names[name]] = args[++i] ?? '';
    else throw new Error(`不认识的参数：${name}`);
  }
  if (options.inputs.length === 0) throw new Error('没有指定要分章的文件（--input）。');
  if (!options.out && !options.dryRun) throw new Error('没有指定输出目录（--out）。');
  return options;
}

// ------------------------------------------------------------------------------------ the texts

const damage = (text) => text.split('\uFFFD').length - 1;

/** UTF-16 keeps a zero in one half of every Latin letter and line end. */
function utf16Of(bytes) {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  const zeros = [0, 0];
  for (let i = 0; i < Math.min(bytes.length, 65536); i++) if (bytes[i] === 0) zeros[i % 2]++;
  if (zeros[0] + zeros[1] === 0) return undefined;
  return zeros[1] >= zeros[0] ? 'utf-16le' : 'utf-16be';
}

function decode(bytes) {
  const wide = utf16Of(bytes);
  if (wide) return new TextDecoder(wide).decode(bytes);
  if (isUtf8(bytes)) return bytes.toString('utf8').replace(/^\uFEFF/, '');
  try {
    return new TextDecoder('gb18030', { fatal: true }).decode(bytes);
  } catch {}
  // A few torn characters must not turn a whole book into another alphabet.
  const [utf8, gb18030] = ['utf-8', 'gb18030'].map((name) => new TextDecoder(name).decode(bytes));
  return damage(utf8) * 3 < damage(gb18030) + utf8.length / 100 ? utf8 : gb18030;
}

const sha256 = (data) => createHash('sha256').update(data).digest('hex');

/** One entry for each input, in order; a text that came before is only named. */
function readInputs(paths) {
  const names = new Set();
  const seen = new Map();
  return paths.map((path) => {
    const fileName = basename(path);
    const stem = fileName.replace(/\.[^.]*$/, '') || fileName;
    let assetId = stem;
    for (let n = 2; names.has(assetId); n++) assetId = `${stem}-${n}`;
    names.add(assetId);
    const bytes = readFileSync(path);
    const hash = sha256(bytes);
    const input = { assetId, fileName, filePath: resolve(path), stem, hash, twin: seen.get(hash) };
    if (!input.twin) {
      seen.set(hash, input);
      const text = decode(bytes);
      input.lines = (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text).split('\n');
    }
    return input;
  });
}

// --------------------------------------------------------------------------------- the cleaning

const DOMAIN = String.raw`(?:https?:\/\/)?(?:[a-z0-9-]+\.)+(?:com|net|org|cc|cn|info|xyz|la|tw|me|top|vip|co)\b(?:\/[\w./?=&%-]*)?`;
/** A quick look that most lines do not pass. */
const HINT =
  /https?:|www\.|[a-z0-9]\.(?:com|net|org|cc|cn|info|xyz|la|tw|me|top|vip|co)\b|<\/?[a-z]|document\.|function *\(|本站|网址|收藏|书签|月票|推荐票|打赏|订阅|弹窗|更新最快|首发|手打|加载|刷新|浏览器|转码|报错|举报|本章|下一页|未完待续|笔趣|转载|交流群|QQ群|书友群|下载|[-=_*~#＝＊☆★◆※━─]{6}/i;
const TAGS = /<\/?[a-z][^<>]*>/gi;
const CODE = /document\.|function *\(|window\.|\$\(|^\s*(?:var|let|const) \w+ *=/;
const WHOLE_LINE = [
  ['url-only', new RegExp(String.raw`^[\s（(【\[]*${DOMAIN}[\s)）】\]]*$`, 'i')],
  ['decoration-only', /^[-=_*~#＝＊☆★◆※━─\s]{6,}$/],
  [
    'error-overlay',
    /(?:章节|内容|正文)[^。]{0,6}(?:错误|缺失|报错|出错|加载失败|加载中)[^。]{0,20}(?:举报|刷新|反馈|重试|稍后|稍候|$)|正在手打中|请?刷新(?:页面|重试|本页)|浏览器[^。]{0,8}(?:不支持|转码|阅读模式)|退出(?:转码|阅读模式)/,
  ],
  [
    'site-notice',
    /记住(?:本站|本书|网址|【)|收藏(?:本站|网址|本页)|加入书签|最新(?:章节|网址)[^。]{0,12}(?:请|：|:|尽在|首发|阅读)|手机(?:用户|版|阅读)[^。]{0,12}(?:请|访问|：|:)|无弹窗|更新最快|首发(?:网站|于|地址|网址)|^[\s（(【[-]*(?:本章|本节)(?:未完|已?完)|下一页继续|(?:txt|全本|全集)[^。]{0,6}下载|笔趣阁|转载请注明|未经许可[^。]{0,6}转载/i,
  ],
  [
    'promo-line',
    /(?:求|投|跪求|急求)[^。，]{0,6}(?:推荐票?|月票|收藏|订阅|打赏)|感谢[^。]{1,40}(?:打赏|月票|推荐票)|(?:书友|读者|交流|QQ|扣扣|微信)群[^。]{0,4}[：:\d]/i,
  ],
];
const IN_BRACKETS =
  /[（(【[][^（）()【】[\]]{0,40}(?:本章未完|未完待续|记住|收藏本站|www\.|\.com|\.net|无弹窗|更新最快|首发|下一页)[^（）()【】[\]]{0,40}[)）】\]]/gi;
const SUSPECT = /https?:|www\.|\.(?:com|net|cc)\b|本站|月票|推荐票|无弹窗/i;
const LONGEST_NOTICE = 90;

/** What cleaning does to one line that looks as if it came from a web page. */
function judge(text) {
  const isSpoken = /[“”「」]/.test(text);
  const plain = text.replace(TAGS, '').replace(/&nbsp;/g, ' ');
  const hasCode = plain !== text || CODE.test(plain);
  if (hasCode && (CODE.test(plain) || plain.trim() === '')) return { rule: 'script-block' };
  const isShort = !isSpoken && text.length <= LONGEST_NOTICE;
  const ruleOf = (line) => isShort && WHOLE_LINE.find(([, form]) => form.test(line))?.[0];
  const kept = plain.replace(IN_BRACKETS, '');
  // A notice in brackets behind a sentence goes alone.
  if (kept !== text && /[\u3400-\u9fff]{4}/.test(kept) && !ruleOf(kept)) {
    return { rule: 'trim', kept };
  }
  const rule = ruleOf(plain);
  return rule ? { rule } : { isSuspect: SUSPECT.test(text) };
}

function createCleaning(isApplied) {
  const removedByRule = {};
  const rules = ['site-notice', 'error-overlay', 'script-block', 'url-only', 'promo-line'];
  for (const rule of [...rules, 'decoration-only', 'trim']) removedByRule[rule] = 0;
  return {
    applied: isApplied,
    removedLines: 0,
    removedByRule,
    trimmedLines: 0,
    mergedPageDuplicates: 0,
    droppedTocBlocks: 0,
    droppedTocLines: 0,
    suspicion: [],
    samples: [],
  };
}

const MOST_SAMPLES = 20;
const MOST_SUSPICIONS = 200;

/** Finds the lines that are none of the author's: by line number, what is left of each. */
function findNoise(lines, cleaning) {
  const noise = new Map();
  const remove = (index, rule, kept) => {
    noise.set(index, kept ?? null);
    cleaning.removedByRule[rule]++;
    if (kept === undefined) cleaning.removedLines++;
    else cleaning.trimmedLines++;
    if (cleaning.samples.length < MOST_SAMPLES) {
      cleaning.samples.push({ line: index + 1, rule, before: lines[index].trim().slice(0, 120) });
    }
  };
  let isInScript = false;
  for (let i = 0; i < lines.length; i++) {
    const line = lines[i];
    if (isInScript || (line.includes('<') && /<script/i.test(line))) {
      isInScript = !/<\/script/i.test(line);
      remove(i, 'script-block');
      continue;
    }
    if (!HINT.test(line)) continue;
    const { rule, kept, isSuspect } = judge(line);
    if (rule) remove(i, rule, kept);
    else if (isSuspect && cleaning.suspicion.length < MOST_SUSPICIONS) {
      cleaning.suspicion.push({ line: i + 1, text: line.trim().slice(0, 120) });
    }
  }
  return noise;
}

// --------------------------------------------------------------------------------- the headings

const DIGITS = {};
for (const [value, signs] of Object.entries({
  0: '零〇',
  1: '一壹',
  2: '二两兩贰貳',
  3: '三叁參',
  4: '四肆',
  5: '五伍',
  6: '六陆陸',
  7: '七柒',
  8: '八捌',
  9: '九玖',
})) {
  for (const sign of signs) DIGITS[sign] = Number(value);
}
const UNITS = { 十: 10, 拾: 10, 百: 100, 佰: 100, 千: 1000, 仟: 1000 };

function toNumber(text) {
  const latin = text.replace(/[０-９]/g, (sign) => String(sign.charCodeAt(0) - 0xff10));
  if (/^\d+$/.test(latin)) return Number(latin);
  const signs = [...latin.replaceAll('廿', '二十').replaceAll('卅', '三十')];
  if (!signs.some((sign) => UNITS[sign] || /[万萬]/.test(sign))) {
    return Number(signs.map((sign) => DIGITS[sign] ?? sign).join('')) || 0;
  }
  let total = 0;
  let section = 0;
  let digit = 0;
  for (const sign of signs) {
    if (UNITS[sign]) {
      section += (digit || 1) * UNITS[sign];
      digit = 0;
    } else if (/[万萬]/.test(sign)) {
      total = (section + digit || 1) * 10_000;
      section = 0;
      digit = 0;
    } else digit = digit * (/\d/.test(sign) ? 10 : 1) + (DIGITS[sign] ?? Number(sign));
  }
  return total + section + digit;
}

const ORNAMENT = '[\\s☆★◎◇◆○●□■▲△※#*=＝~\\-—_、·【〖\\[<《]*';
const VOLUME = `第\\s*(${NUMERAL})\\s*[卷部册篇集]`;
/** A word may stand before: "正文 第一章", the name of the book, or the volume. */
const CHAPTER = new RegExp(
  `^${ORNAMENT}(?:([^\\s，。！？：；“”第]{1,16}[\\s》】、]+)|(${VOLUME}[^第。！？]{0,24}))?第\\s*(${NUMERAL})\\s*([章回节節话話幕折集])(.*)$`,
);
const VOLUME_ALONE = new RegExp(
  `^${ORNAMENT}${VOLUME}(?:$|[\\s:：、.·\\-—《【（(].*|[^的里中集，。]{1,20})$`,
);
const SPECIAL =
  /^(?:序[章幕曲言]?|楔子|引子|引言|前言|尾声|终章|后记|大结局|(?:上架|完本|完结)感言|番外(?:篇|章)?|外传|外篇|特别篇)(?:$|[\s:：、.·\-—（(【《0-9一二三四五六七八九十].*)$/;
const NUMBERED = new RegExp(
  `^${ORNAMENT}(?:chapter\\s*)?[（(]?(${NUMERAL})[)）\\]】]?(?:$|[\\s、.．:：\\-—]+(.{0,30})$)`,
  'i',
);
const MARKED = /^[☆★◎◆■●▲※]+[、\s]*(.{1,30})$/;
const PAGE = /\s*[（(【[]?\s*(?:第?\s*\d+\s*[/／]\s*\d+\s*页?|第\s*\d+\s*页)\s*[)）】\]]?$/;
/** "第一章的结尾", "第二回合", "第三节课": sentences, not headings. */
const GOES_ON =
  /^(?:[的里中是也就还都已才内上之以后前和与到在]|合|来|见|课|车|团|开始|结束|讲|写|说|完了)/;
const SEVERAL_CHAPTERS = new RegExp(`(?:第\\s*${NUMERAL}\\s*[章回节].*){3}`);

const titleOf = (rest) =>
  rest
    .replace(PAGE, '')
    .replace(/^[\s:：、.．·\-—_】〗\]>》]+/, '')
    .replace(/[\s☆★◎◇◆○●□■▲△※#*=＝~\-—_】〗]+$/, '');

function readChapterHeading(text) {
  const found = CHAPTER.exec(text);
  if (!found) return undefined;
  const [, , volume, , numeral, unit, rest] = found;
  const isApart = rest === '' || /^[\s:：、.．·\-—_】〗\]>《（(「]/.test(rest);
  if (/[。；，,]$/.test(rest) || rest.includes('。')) return undefined;
  if (!isApart && (GOES_ON.test(rest) || /^[，,；;！？!?…]/.test(rest))) return undefined;
  const heading = { kind: 'chapter', number: toNumber(numeral), unit, title: titleOf(rest) };
  return volume ? { ...heading, volume: volume.trim() } : heading;
}

function readHeading(text) {
  if (SPECIAL.test(text) && !/[。，；]$/.test(text) && text.length <= 30) {
    return { kind: 'special', number: null, title: text.replace(PAGE, '') };
  }
  if (!text.includes('第')) return undefined;
  const chapter = readChapterHeading(text);
  if (chapter) return chapter;
  return VOLUME_ALONE.test(text) && !/[。，；！？]$/.test(text)
    ? { kind: 'volume', title: titleOf(text.replace(new RegExp(`^${ORNAMENT}`), '')) }
    : undefined;
}

/** Books count in one unit: where there are chapters, "第三节" is a part of one. */
function inOneUnit(headings) {
  const counts = {};
  for (const { unit } of headings) if (unit) counts[unit] = (counts[unit] ?? 0) + 1;
  const most = Math.max(0, ...Object.values(counts));
  const unit = counts.章 >= most * 0.3 ? '章' : Object.keys(counts).find((u) => counts[u] === most);
  return headings.filter((heading) => !heading.unit || heading.unit === unit);
}

/** For books whose chapters are called "12", "12、山门" or "☆、山门". */
function readBareHeadings(texts) {
  const styles = [
    (text, next) => {
      const found = NUMBERED.exec(text);
      const number = found ? toNumber(found[1]) : Number.NaN;
      return number === next || (next === undefined && number <= 1)
        ? { kind: 'chapter', number, title: titleOf(found[2] ?? '') }
        : undefined;
    },
    (text) => {
      const found = MARKED.exec(text);
      return found && !/[。，；]$/.test(text)
        ? { kind: 'chapter', number: null, title: titleOf(found[1]) }
        : undefined;
    },
  ];
  for (const read of styles) {
    const headings = [];
    let next;
    // The items of a list follow each other; chapters have a text.
    let hasText = true;
    for (const [line, text] of texts) {
      const heading = text.length <= LONGEST_HEADING && hasText && read(text, next);
      if (heading) {
        headings.push({ ...heading, line });
        next = heading.number === null ? undefined : heading.number + 1;
        hasText = false;
      } else if (text.length > 12) hasText = true;
    }
    if (headings.length >= 3) return headings;
  }
  return [];
}

function findHeadings(lines, noise) {
  const headings = [];
  for (let line = 0; line < lines.length; line++) {
    const raw = lines[line];
    if (raw.length > LONGEST_HEADING + 20 || noise.get(line) === null) continue;
    const text = raw.trim();
    if (text === '' || text.length > LONGEST_HEADING || SEVERAL_CHAPTERS.test(text)) continue;
    const heading = readHeading(text);
    if (heading) headings.push({ ...heading, line });
  }
  const chosen = inOneUnit(headings);
  if (chosen.filter(({ kind }) => kind === 'chapter').length > 1) return chosen;
  const texts = [...lines.entries()]
    .map(([line, text]) => [line, text.trim()])
    .filter(([line, text]) => text !== '' && noise.get(line) !== null);
  const bare = readBareHeadings(texts);
  if (bare.length === 0) return chosen;
  const others = chosen.filter(({ kind }) => kind !== 'chapter');
  return [...others, ...bare].sort((a, b) => a.line - b.line);
}

// ------------------------------------------------------------------------------ tables and pages

const TABLE_TITLE = new RegExp(`^${ORNAMENT}(?:章节)?目\\s*录[\\s】〗\\]*=\\-—]*$`);

const keyOf = ({ kind, title, number }) => `${kind}|${title || number}`;

function hasTextBetween(lines, noise, from, to) {
  for (let line = from + 1; line < to; line++) {
    if (noise.get(line) !== null && lines[line].trim() !== '') return true;
  }
  return false;
}

/** A table of contents: headings one below the other, most of which come again with their text. */
function dropTables(lines, noise, headings, cleaning) {
  const lastLine = new Map(headings.map((heading) => [keyOf(heading), heading.line]));
  const comesAgain = (heading) => lastLine.get(keyOf(heading)) > heading.line;
  const dropped = new Set();
  const drop = (line) => {
    dropped.add(line);
    cleaning.droppedTocLines++;
  };
  const kept = [];
  for (let start = 0; start < headings.length; start++) {
    let end = start + 1;
    while (
      end < headings.length &&
      !hasTextBetween(lines, noise, headings[end - 1].line, headings[end].line)
    ) {
      end++;
    }
    // Right below the table begins the first chapter itself.
    const last = headings[end - 1];
    const isNamedAbove = headings
      .slice(start, end - 1)
      .some((other) => keyOf(other) === keyOf(last));
    if (isNamedAbove || !comesAgain(last)) end--;
    const block = headings.slice(start, end);
    if (block.length < 3 || block.filter(comesAgain).length * 2 < block.length) {
      kept.push(...headings.slice(start, Math.max(end, start + 1)));
      start = Math.max(end, start + 1) - 1;
      continue;
    }
    cleaning.droppedTocBlocks++;
    for (const { line } of block) drop(line);
    let above = headings[start].line - 1;
    while (above >= 0 && lines[above].trim() === '') above--;
    if (above >= 0 && TABLE_TITLE.test(lines[above].trim())) drop(above);
    start = end - 1;
  }
  for (let line = 0; line < lines.length; line++) {
    if (
      lines[line].includes('第') &&
      SEVERAL_CHAPTERS.test(lines[line]) &&
      !/[。？！]/.test(lines[line])
    ) {
      if (!dropped.has(line - 1)) cleaning.droppedTocBlocks++;
      drop(line);
    }
  }
  return { headings: kept, dropped };
}

const isSameChapter = (a, b) =>
  a.kind === b.kind &&
  a.number === b.number &&
  a.unit === b.unit &&
  (a.title === b.title || (a.number !== null && (a.title === '' || b.title === '')));

/** Sites cut a chapter into pages and put its heading above each of them, or send a page twice. */
function joinPages(headings, textOf, cleaning, dropped) {
  const chapters = [];
  for (const [index, heading] of headings.entries()) {
    const last = chapters.findLast(({ kind }) => kind !== 'volume');
    const isPage = last && heading.kind !== 'volume' && isSameChapter(last, heading);
    if (!isPage) {
      chapters.push({ ...heading, pages: [index] });
      continue;
    }
    cleaning.mergedPageDuplicates++;
    dropped.add(heading.line);
    const text = textOf(index);
    const isRepeated = text !== '' && last.pages.some((page) => textOf(page) === text);
    if (isRepeated) {
      const end = headings[index + 1]?.line ?? Number.POSITIVE_INFINITY;
      last.repeated = [...(last.repeated ?? []), [heading.line, end]];
    }
    last.pages.push(index);
  }
  return chapters;
}

// --------------------------------------------------------------------------------- one whole text

const LONG_OPENING = 1000;

/** The volumes and chapters of one file, each with its text, and the whole text as it is kept. */
function splitText({ lines, stem }, isCleaned, cleaning) {
  const noise = findNoise(lines, cleaning);
  const table = dropTables(lines, noise, findHeadings(lines, noise), cleaning);
  const { dropped } = table;
  const textOf = (index) => {
    const from = table.headings[index].line + 1;
    return lines
      .slice(from, table.headings[index + 1]?.line)
      .join('\n')
      .trim();
  };
  const headings = joinPages(table.headings, textOf, cleaning, dropped);
  for (const [from, end] of headings.flatMap(({ repeated }) => repeated ?? [])) {
    for (let line = from; line < Math.min(end, lines.length); line++) dropped.add(line);
  }

  const between = (from, to, isClean = isCleaned) => {
    const kept = [];
    for (let line = from; line < to; line++) {
      const change = noise.get(line);
      if (!isClean || (change === undefined && !dropped.has(line))) kept.push(lines[line]);
      else if (change && !dropped.has(line)) kept.push(change);
    }
    return kept;
  };
  const chapters = [];
  let volume = stem;
  const add = (heading, text) => {
    const chars = text.reduce((sum, line) => sum + line.trim().length, 0);
    const body = text.join('\n').replace(/^\s*\n|\s+$/g, '');
    chapters.push({ ...heading, volume, chars, body });
  };
  const opening = between(0, headings[0]?.line ?? 0, true);
  if (opening.join('').length > LONG_OPENING) {
    add({ number: null, heading: '开篇', title: '开篇' }, opening);
  }
  for (const [index, heading] of headings.entries()) {
    if (heading.kind === 'volume') volume = heading.title;
    else {
      if (heading.volume) volume = titleOf(heading.volume);
      const name = lines[heading.line].trim().replace(PAGE, '');
      const { number, title } = heading;
      const end = headings[index + 1]?.line ?? lines.length;
      add({ number, title, heading: name }, between(heading.line + 1, end));
    }
  }
  return { chapters, text: () => between(0, lines.length).join('\n') };
}

// ------------------------------------------------------------------------------- the whole book

const percent = (share) => `${Math.round(share * 100)}%`;
const LONGEST_CHAPTER = 30_000;

/** How sure it is that chapters begin where they were found, and what speaks against it. */
function judgeBoundaries(chapters) {
  if (chapters.length === 0) return { confidence: 0, reasons: ['没有找到任何章节标题。'] };
  const reasons = [];
  let confidence = 1;
  const numbered = chapters.filter(({ number }) => number !== null);
  const jumps = numbered.filter(({ number, assetId }, index) => {
    const last = numbered[index - 1];
    return last && last.assetId === assetId && number !== 1 && number !== last.number + 1;
  });
  const long = chapters.filter(({ chars }) => chars > LONGEST_CHAPTER);
  const empty = chapters.filter(({ chars }) => chars === 0);
  const weigh = (part, weight, reason) => {
    const share = part.length / chapters.length;
    if (share === 0) return;
    confidence -= Math.min(0.6, share * weight);
    reasons.push(reason(part, share));
  };
  const where = ([chapter]) => `例如「${chapter.heading}」`;
  weigh(jumps, 2, (part) => `有 ${part.length} 处章号不连续，${where(part)}。`);
  weigh(
    long,
    4,
    (part) => `有 ${part.length} 章超过 3 万字，可能漏掉了中间的标题，${where(part)}。`,
  );
  weigh(
    empty,
    2,
    (part, share) => `有 ${part.length} 章（${percent(share)}）没有正文，${where(part)}。`,
  );
  if (numbered.length < chapters.length / 2) {
    confidence -= 0.2;
    reasons.push('多数章节没有章号，只能按标题的样子分章。');
  }
  if (chapters.length === 1) {
    confidence -= 0.5;
    reasons.push('全书只找到 1 章。');
  }
  return { confidence: Math.max(0, Math.round(confidence * 100) / 100), reasons };
}

function relate(assets) {
  let previous;
  return assets.map((asset) => {
    const { assetId, firstNumber: first } = asset;
    if (first === null) return { kind: 'unnumbered', assetId };
    const before = previous;
    previous = asset;
    if (!before) return { kind: 'first', assetId, currentFirstNumber: first };
    const last = before.lastNumber;
    const relation = {
      previousAssetId: before.assetId,
      assetId,
      currentFirstNumber: first,
      previousLastNumber: last,
    };
    if (first === last + 1) return { kind: 'continues', ...relation };
    if (first === 1) return { kind: 'restarts', ...relation };
    if (first > last) return { kind: 'gap', ...relation };
    return { kind: 'overlaps', ...relation, overlapChapters: last - first + 1 };
  });
}

/** Two volumes may well have a chapter of one name; many of them, or one number too, tell a copy. */
function findRepeatedTitles(chapters, assets) {
  const byTitle = new Map();
  for (const chapter of chapters) {
    if (chapter.title.length < 2) continue;
    byTitle.set(chapter.title, [...(byTitle.get(chapter.title) ?? []), chapter]);
  }
  const repeated = [...byTitle].flatMap(([title, all]) => {
    const assetIds = [...new Set(all.map(({ assetId }) => assetId))];
    if (assetIds.length < 2) return [];
    const sameNumber = all.every(({ number }) => number !== null && number === all[0].number);
    return [{ title, assetIds, occurrenceCount: all.length, sameNumber }];
  });
  const smallest = Math.min(...assets.map(({ chapterCount }) => chapterCount || 1));
  return repeated.length * 5 >= smallest ? repeated : repeated.filter((entry) => entry.sameNumber);
}

const rangeOf = (chapters) => ({
  chapterCount: chapters.length,
  fromGlobalNo: chapters[0]?.globalNo ?? 0,
  toGlobalNo: chapters.at(-1)?.globalNo ?? 0,
});

function describeBook(inputs, options, cleaning) {
  const active = inputs.filter(({ twin }) => !twin);
  if (active.some(({ chapters }) => chapters.length > 0)) {
    // A volume of one piece, such as an epilogue in a file of its own.
    for (const input of active) if (input.chapters.length === 0) input.chapters = [input.whole()];
  }
  const volumes = [];
  const chapters = active.flatMap(({ assetId, chapters: own }) =>
    own.map((chapter) => {
      const last = volumes.at(-1);
      const isSame = last && last.assetId === assetId && last.name === chapter.volume;
      if (!isSame) volumes.push({ volumeNo: volumes.length + 1, name: chapter.volume, assetId });
      return { ...chapter, assetId, volumeNo: volumes.length };
    }),
  );
  for (const [index, chapter] of chapters.entries()) {
    chapter.globalNo = index + 1;
    chapter.file = `chapters/ch${String(index + 1).padStart(3, '0')}.txt`;
  }
  const listed = chapters.map(
    ({ globalNo, number, title, heading, chars, volumeNo, assetId, file }) => {
      return { globalNo, number, title, heading, chars, volumeNo, assetId, file };
    },
  );
  const assets = active.map(({ assetId, fileName, filePath, hash }) => {
    const own = listed.filter((chapter) => chapter.assetId === assetId);
    const numbers = own.map(({ number }) => number).filter((number) => number !== null);
    return {
      assetId,
      fileName,
      filePath,
      shortHash: hash.slice(0, 12),
      charCount: own.reduce((sum, { chars }) => sum + chars, 0),
      ...rangeOf(own),
      volumeNos: [...new Set(own.map(({ volumeNo }) => volumeNo))],
      firstNumber: numbers[0] ?? null,
      lastNumber: numbers.at(-1) ?? null,
    };
  });
  const { confidence, reasons } = judgeBoundaries(chapters);
  const agentArbitrationRequired = confidence < 0.6;
  const counted = {
    totalChapters: chapters.length,
    totalChars: assets.reduce((sum, { charCount }) => sum + charCount, 0),
    volumes: volumes.map((volume) => ({
      ...volume,
      ...rangeOf(listed.filter(({ volumeNo }) => volumeNo === volume.volumeNo)),
    })),
    chapters: listed,
  };
  return {
    texts: chapters,
    counted,
    assets,
    quality: {
      confidence,
      agentArbitrationRequired,
      arbitrationReasons: agentArbitrationRequired ? reasons : [],
      reasons,
      cleaning,
    },
    title: options.title || active[0].stem,
  };
}

const planBatches = (chapters, batchSize) => ({
  batchSize,
  batches: Array.from({ length: Math.ceil(chapters.length / batchSize) }, (_, index) => {
    const part = chapters.slice(index * batchSize, (index + 1) * batchSize);
    const { fromGlobalNo, toGlobalNo } = rangeOf(part);
    const volumeNos = [...new Set(part.map(({ volumeNo }) => volumeNo))];
    return { fromGlobalNo, toGlobalNo, volumeNos };
  }),
});

// ----------------------------------------------------------------------------------- the package

function documentsOf(book, inputs, options) {
  const { title, counted, assets, quality } = book;
  const { totalChapters, totalChars, volumes, chapters } = counted;
  const duplicates = findRepeatedTitles(chapters, assets);
  return {
    '指纹.json': {
      schemaVersion: 1,
      assets: inputs.map(({ assetId, hash }) => {
        return { assetId, sha256: hash, shortHash: hash.slice(0, 12) };
      }),
    },
    '章节索引.json': {
      schemaVersion: 1,
      assets: inputs.map(({ assetId, fileName }) => ({
        assetId,
        fileName,
        chapters: chapters
          .filter((chapter) => chapter.assetId === assetId)
          .map(({ globalNo, heading }) => ({ globalNo, heading })),
      })),
    },
    '批次计划.json': {
      schemaVersion: 1,
      tiers: Object.fromEntries(
        Object.entries(TIERS).map(([tier, size]) => [tier, planBatches(chapters, size)]),
      ),
    },
    '合并章节索引.json': {
      schemaVersion: 1,
      bookName: title,
      totalChapters,
      totalChars,
      volumes,
      chapters,
    },
    // The last to take its place: whoever finds it finds the rest as well.
    'manifest.json': {
      schemaVersion: 1,
      referenceBookId: options.referenceBookId || title,
      book: {
        name: title,
        source: inputs.map(({ fileName }) => fileName),
        sourcePaths: inputs.map(({ filePath }) => filePath),
      },
      ...quality,
      totalChapters,
      totalChars,
      volumes,
      chapters,
      crossAsset: { assets, relations: relate(assets), duplicates },
      ignoredInputs: inputs.flatMap(({ assetId, fileName, twin }) =>
        twin ? [{ assetId, fileName, reason: `与「${twin.fileName}」相同` }] : [],
      ),
    },
  };
}

const SCRATCH = '.split-';

/** The new package is written beside the old one, and takes its place when it is whole. */
function writePackage(out, book, documents) {
  mkdirSync(out, { recursive: true });
  for (const name of readdirSync(out)) {
    if (name.startsWith(SCRATCH)) rmSync(join(out, name), { recursive: true, force: true });
  }
  const scratch = join(out, `${SCRATCH}${process.pid}`);
  mkdirSync(join(scratch, 'chapters'), { recursive: true });
  for (const { file, heading, body } of book.texts) {
    writeFileSync(join(scratch, file), `${heading}\n\n${body}\n`);
  }
  for (const [name, value] of Object.entries(documents)) {
    writeFileSync(join(scratch, name), `${JSON.stringify(value, null, 1)}\n`);
  }
  try {
    renameSync(join(out, 'chapters'), join(scratch, 'old'));
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
  }
  for (const name of ['chapters', ...Object.keys(documents)]) {
    renameSync(join(scratch, name), join(out, name));
  }
  rmSync(scratch, { recursive: true, force: true });
}

function main() {
  const options = readOptions(process.argv.slice(2));
  const cleaning = createCleaning(options.clean === true);
  const inputs = readInputs(options.inputs);
  for (const input of inputs) {
    if (input.twin) continue;
    const { chapters, text } = splitText(input, options.clean, cleaning);
    input.chapters = chapters;
    input.whole = () => {
      const body = text().trim();
      const title = input.stem;
      return { number: null, title, heading: title, volume: title, chars: body.length, body };
    };
    if (options.clean) {
      input.cleaned = `${text().trimEnd()}\n`;
      // The copy will hold this text, and is known by it from now on.
      input.hash = sha256(input.cleaned);
    }
  }
  const book = describeBook(inputs, options, cleaning);
  if (!options.dryRun) {
    if (options.clean && options.cleanOut) {
      mkdirSync(options.cleanOut, { recursive: true });
      for (const [index, { cleaned, twin }] of inputs.entries()) {
        writeFileSync(join(options.cleanOut, `${index}.txt`), cleaned ?? twin.cleaned);
      }
    }
    writePackage(options.out, book, documentsOf(book, inputs, options));
  }
  const { totalChapters, totalChars } = book.counted;
  process.stdout.write(
    `${JSON.stringify({ ok: totalChapters > 0, totalChapters, totalChars, ...book.quality })}\n`,
  );
}

try {
  main();
} catch (error) {
  process.stderr.write(`${error instanceof Error ? error.message : error}\n`);
  process.exitCode = 1;
}
