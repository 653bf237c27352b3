import { textOf } from '../../shared/jsonValues';
import { numberOf } from '../../shared/numerals';
import { pathParts } from '../../shared/paths';
import type { ArchiveSource, PlotAct, PlotDoc, PlotVolume } from '../../shared/records/archive';
import { inPlainNumbers, simplified } from '../../shared/simplified';
import { LATER_PART } from '../../shared/sorting';
import { stripFileExtension } from '../manuscript';
import { type HeadingNode, listItems, withoutBold } from './headings';

/** More volumes than any work has. */
export const FINAL_VOLUME = 1000;
const UNCOUNTED: ReadonlyMap<string, number> = new Map([
  ['序', 0],
  ['终', FINAL_VOLUME],
  ['終', FINAL_VOLUME],
]);

/** 卷一 and 第一卷 mark the same volume. 序卷 stands before all that are counted, and 终卷 behind them. */
const VOLUME_MARKER =
  /^(?:第[^部卷]{1,3}部[\s·_-]*)?(?:[案卷]\s*([0-9一二三四五六七八九十百]+)|第\s*([0-9一二三四五六七八九十百]+)\s*[案卷]|([序终終])卷)/;
/** The volumes of a detective story may be its cases. Where it has others, a case is part of one. */
const UNITS = ['案', '卷'];
/** How the program calls an act, by its volume's number and its own. */
const COUNTED_ACT = /^幕[^\s-]+-[0-9]+/;
const ACT_MARKER = /^(?:幕\s*([0-9一二三四五六七八九十]+)|第\s*([0-9一二三四五六七八九十]+)\s*幕)/;

const findMarker = (text: string, pattern: RegExp) => pattern.exec(inPlainNumbers(text));
const markerIn = (text: string, pattern: RegExp): string | undefined =>
  findMarker(text, pattern)?.slice(1).find(Boolean);

export const volumeNumber = (title: unknown): number | undefined => {
  const marker = markerIn(textOf(title) ?? '', VOLUME_MARKER);
  return marker === undefined ? undefined : (UNCOUNTED.get(marker) ?? numberOf(marker));
};

/** Volumes by their numbers, each with those behind it that have none. Every part of a work may count them anew. */
export function inOrderOfNumbers(volumes: readonly PlotVolume[]): readonly PlotVolume[] {
  const numbers = volumes.flatMap(({ title }) => volumeNumber(title) ?? []);
  if (new Set(numbers).size < numbers.length) return volumes;
  let number = 0;
  const placed = volumes.map((volume) => {
    number = volumeNumber(volume.title) ?? number;
    return { volume, number };
  });
  return placed.sort((a, b) => a.number - b.number).map(({ volume }) => volume);
}

/** "卷一 · 承包烂尾庙" names a volume and says more about it, and so do "第一卷 灰栏记" and "第一卷灰栏记". */
function splitTitle(title: string): { readonly name: string; readonly subtitle?: string } {
  const [marker = ''] = findMarker(title, VOLUME_MARKER) ?? [];
  const behind = title.slice(marker.length).replace(/^[\s·•|｜：:\-—–]+/, '');
  if (marker && behind) return { name: marker, subtitle: behind.trim() };
  const [, name, subtitle] = /^(.+?)[·•|｜:：\-—–](.+)/.exec(title) ?? [];
  return { name: (name ?? title).trim(), ...(subtitle?.trim() && { subtitle: subtitle.trim() }) };
}

/** How large a part of a work is that has such a title. */
const sizeOf = (title: string): number =>
  UNITS.findIndex((unit) => findMarker(title, VOLUME_MARKER)?.[0].includes(unit));

interface Place {
  readonly file?: unknown;
  readonly heading?: unknown;
}

/**
 * Where a heading names no volume, its document or the folder may: "# 夜渡" in 卷1-幕2-夜渡.md is
 * 卷1 · 幕2 夜渡.
 */
function splitHeading({ file, heading }: Place): ReturnType<typeof splitTitle> {
  const title = textOf(heading) ?? '';
  const parts = pathParts(stripFileExtension(textOf(file) ?? '')).map(splitTitle);
  const volume = parts.toSorted((a, b) => sizeOf(a.name) - sizeOf(b.name)).at(-1);
  if (!volume || sizeOf(title) >= sizeOf(volume.name)) return splitTitle(title);
  const { name = '', subtitle = '' } = parts.at(-1) ?? {};
  const act = [name, subtitle].map((text) => ACT_MARKER.exec(text)?.[0]).find(Boolean) ?? '';
  return { name: volume.name, subtitle: ACT_MARKER.test(title) ? title : `${act} ${title}`.trim() };
}

/** The number of the volume of which a document tells. */
export const volumeNumberAt = (source: Place = {}): number | undefined =>
  volumeNumber(splitHeading(source).name);

type Part = Omit<PlotAct, 'id'>;

/** "- 第一幕 接单（1-15）", "第一幕：接单" and "| 第一幕 | 接单 |" tell of one act. */
const LINE =
  /^[\s>|*+-]*(?:[0-9]+[.、)]\s*)?((?:[第幕][^\s：:|]+\s*[：:|])?[^：:|（(]*)(?:[（(][^（()）]*[）)])?[\s：:|]*((?:.*[^\s|])?)[\s|]*$/;

function partAt(line: string, source: ArchiveSource): Part {
  const [, title = '', note] = LINE.exec(line) ?? [];
  return { title: title.replace(/(?<!\s)\s*[：:|]\s*/, ' ').trim(), ...(note && { note }), source };
}

const partsBelow = ({ source, body = '', children }: HeadingNode): readonly Part[] => [
  ...withoutBold(body)
    .split('\n')
    .map((line) => partAt(line, source)),
  ...children.flatMap((child) => [child, ...partsBelow(child)]),
];

interface OpenVolume {
  readonly id: string;
  readonly title: string;
  /** Where the work has a second part, which may count its volumes anew: 第二部. */
  readonly part: string;
  /** As the author writes it: 卷1 and 卷一 are two volumes, and 第一卷 is whichever there is. */
  readonly marker?: string;
  readonly isEither: boolean;
  readonly foreshadows: string[];
  readonly acts: PlotAct[];
  readonly docs: PlotDoc[];
  /** What an outline of the whole work says of it. */
  readonly sections: PlotDoc[];
  readonly parts: Part[];
  hasDocument: boolean;
}

function toDoc(node: HeadingNode, subtitle: string | undefined, isFirst: boolean): PlotDoc {
  const { source, note, children } = node;
  return {
    title: subtitle ?? (isFirst ? '卷纲' : '文档'),
    source,
    ...(note && { note }),
    ...(children.length > 0 && {
      sections: children.map((child) => ({
        title: child.title,
        ...(child.note && { note: child.note }),
      })),
    }),
  };
}

/** Where one document outlines the whole work, its volumes stand below its title. */
function dividedByVolume(nodes: readonly HeadingNode[], size: number): readonly HeadingNode[] {
  const isOfVolume = ({ title }: HeadingNode) => sizeOf(title) === size;
  return nodes.flatMap((node) => {
    if (isOfVolume(node)) return node;
    const volumes = node.children.filter(isOfVolume);
    const children = node.children.filter((child) => !isOfVolume(child));
    const isTitleAlone = volumes.length > 0 && children.length === 0 && !node.body;
    return isTitleAlone ? volumes : [{ ...node, children }, ...volumes];
  });
}

/** Volumes with their acts and documents, from the top headings of all plot documents in order. */
export function toPlotVolumes(headings: readonly HeadingNode[]): PlotVolume[] {
  const volumes: OpenVolume[] = [];
  const openVolume = (known: Pick<OpenVolume, 'title' | 'part' | 'isEither' | 'marker'>) => {
    const id = `vol${volumes.length + 1}`;
    const lists = { foreshadows: [], acts: [], docs: [], sections: [], parts: [] };
    const volume: OpenVolume = { id, ...known, ...lists, hasDocument: false };
    volumes.push(volume);
    return volume;
  };
  const tops = new Set(headings);
  const all = headings.flatMap((node) => [node, ...node.children]);
  const size = Math.max(0, ...all.map(({ source }) => sizeOf(splitHeading(source).name)));
  for (const node of dividedByVolume(headings, size)) {
    const { name, subtitle } = splitHeading(node.source);
    const marker = sizeOf(name) === size ? markerIn(name, VOLUME_MARKER) : undefined;
    const isEither = name.startsWith('第');
    const isSame = (known: OpenVolume) =>
      known.marker === marker ||
      ((isEither || known.isEither) && volumeNumber(known.title) === volumeNumber(name));
    const places = [node.source.heading, ...pathParts(node.source.file)];
    const [part = ''] = places.flatMap((place) => LATER_PART.exec(place)?.[0] ?? []);
    const areCounted = volumes.some((known) => known.marker);
    const ofPart = areCounted ? volumes.filter((known) => known.part === part) : volumes;
    const counted = UNCOUNTED.has(marker ?? '') ? `${marker}卷` : `${UNITS[size]}${marker}`;
    const volume =
      (marker ? ofPart.find(isSame) : ofPart.at(-1)) ??
      openVolume({ title: marker ? `${part} ${counted}`.trim() : name, part, isEither, marker });
    for (const { title, body } of node.children) {
      if (simplified(title).includes('伏笔') && body) volume.foreshadows.push(...listItems(body));
    }
    const isFirst = !volume.hasDocument;
    volume.hasDocument ||= tops.has(node);
    const act = markerIn(subtitle ?? '', ACT_MARKER);
    if (!act) {
      const docs = tops.has(node) ? volume.docs : volume.sections;
      docs.push(toDoc(node, subtitle, isFirst));
      volume.parts.push(...partsBelow(node).filter(({ title }) => title));
      continue;
    }
    const number = volume.acts.length + 1;
    const title = volume.marker ? `幕${volume.marker}-${number}` : `幕 ${act}`;
    volume.acts.push({ id: `${volume.id}-act${number}`, title, source: node.source });
  }
  return volumes.map(({ id, title, foreshadows, acts, docs, sections, parts }) => ({
    id,
    title,
    ...(foreshadows.length > 0 && { foreshadows }),
    ...(acts.length > 0 && { acts }),
    ...(docs.length + sections.length > 0 && { docs: [...docs, ...sections] }),
    outline: parts.map(({ title, note, source }, at) => ({
      id: `${id}-${at}`,
      title,
      note,
      source,
    })),
  }));
}

/** "归客（第121-160章）" is still 归客 when it gets other chapters. */
const withoutChapters = (name: string) =>
  name.replace(/[（(][^（()）]*[）)]\s*$/, (note) => (note.includes('章') ? '' : note)).trimEnd();

/** 卷纲 says only what kind of document it is. */
const KIND_OF_DOCUMENT = /(?:^|[·•|｜：:\-—–])[^·•|｜：:\-—–]*(?:[纲綱]|brief)$/i;

/** What a volume is called behind its number, which changes with every one that comes before it. */
export function volumeName({ id, title = id, docs = [], acts = [] }: PlotVolume): string {
  const { name, subtitle = '' } = splitHeading([...docs, ...acts][0]?.source ?? {});
  const own = withoutChapters(withoutChapters(subtitle).replace(KIND_OF_DOCUMENT, ''));
  const number = volumeNumber(name) ?? volumeNumber(title);
  return number === undefined ? title : own && docs.length > 0 ? own : `卷${number}`;
}

/** Whether a title says which act of its volume it is. */
export const isCounted = ({ title = '' }: PlotAct): boolean => ACT_MARKER.test(title);

const withoutNumber = (title: string) =>
  title
    .replace(COUNTED_ACT, '')
    .replace(ACT_MARKER, '')
    .replace(/^[\s·•|｜：:\-—–]+/, '');

/** The same for an act. One that only the agent tells of may have neither a source nor an id. */
export function actName({ id = '', title = '', source }: Partial<PlotAct>): string {
  const { heading = '' } = source ?? {};
  const { subtitle = heading } = splitHeading(source ?? {});
  return withoutChapters(withoutNumber(title) || withoutNumber(subtitle) || heading || id);
}
