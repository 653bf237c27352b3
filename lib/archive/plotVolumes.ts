import { isRecord, type JsonRecord, listOf, textOf } from '../../shared/jsonValues';
import { numberOf } from '../../shared/numerals';
import { pathParts } from '../../shared/paths';
import type { PlotAct, PlotDoc, PlotVolume } from '../../shared/records/archive';
import { stripFileExtension } from '../manuscript';
import { type HeadingNode, listItems } from './headings';
import { asGone, isGone, keysOf, pairRenamed } from './pairRenamed';

/** 卷一 and 第一卷 mark the same volume. */
const VOLUME_MARKER =
  /^(?:卷\s*([0-9一二三四五六七八九十百]+)|第\s*([0-9一二三四五六七八九十百]+)\s*卷)/;
const ACT_MARKER = /^(?:幕\s*([0-9一二三四五六七八九十]+)|第\s*([0-9一二三四五六七八九十]+)\s*幕)/;

function markerIn(text: string, pattern: RegExp): string | undefined {
  const [, behind, between] = pattern.exec(text) ?? [];
  return behind ?? between;
}

const volumeNumber = (title: unknown): number | undefined => {
  const marker = markerIn(textOf(title) ?? '', VOLUME_MARKER);
  return marker === undefined ? undefined : numberOf(marker);
};

/** "卷一 · 承包烂尾庙" names a volume and says more about it, and so does "第一卷 灰栏记". */
function splitTitle(title: string): { readonly name: string; readonly subtitle?: string } {
  const [marker = ''] = VOLUME_MARKER.exec(title) ?? [];
  const behind = /^\s+([^\s·•|｜：:\-—–].*)$/.exec(title.slice(marker.length))?.[1];
  if (marker && behind) return { name: marker, subtitle: behind.trim() };
  const [, name, subtitle] = /^(.+?)[·•|｜:：\-—–](.+)$/.exec(title) ?? [];
  return { name: (name ?? title).trim(), ...(subtitle?.trim() && { subtitle: subtitle.trim() }) };
}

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
  const volume = parts.findLast(({ name }) => volumeNumber(name) !== undefined);
  if (!volume || volumeNumber(title) !== undefined) return splitTitle(title);
  const { name = '', subtitle = '' } = parts.at(-1) ?? {};
  const act = [name, subtitle].map((text) => ACT_MARKER.exec(text)?.[0]).find(Boolean) ?? '';
  return { name: volume.name, subtitle: ACT_MARKER.test(title) ? title : `${act} ${title}`.trim() };
}

interface OpenVolume {
  readonly id: string;
  readonly title: string;
  /** As the author writes it: 卷1 and 卷一 are two volumes, and 第一卷 is whichever there is. */
  readonly marker?: string;
  readonly isEither: boolean;
  readonly foreshadows: string[];
  readonly acts: PlotAct[];
  readonly docs: PlotDoc[];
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

const isOfVolume = ({ title }: HeadingNode) => volumeNumber(title) !== undefined;

/** Where one document outlines the whole work, its volumes stand below its title. */
function dividedByVolume(nodes: readonly HeadingNode[]): readonly HeadingNode[] {
  if (nodes.some(isOfVolume)) return nodes;
  return nodes.flatMap((node) => {
    const volumes = node.children.filter(isOfVolume);
    const children = node.children.filter((child) => !isOfVolume(child));
    const isTitleAlone = volumes.length > 0 && children.length === 0 && !node.body;
    return isTitleAlone ? volumes : [{ ...node, children }, ...volumes];
  });
}

/** Volumes with their acts and documents, from the top headings of all plot documents in order. */
export function toPlotVolumes(headings: readonly HeadingNode[]): PlotVolume[] {
  const volumes: OpenVolume[] = [];
  const openVolume = (title: string, isEither: boolean, marker?: string): OpenVolume => {
    const id = `vol${volumes.length + 1}`;
    const lists = { foreshadows: [], acts: [], docs: [] };
    const volume = { id, title, isEither, ...(marker && { marker }), ...lists, hasDocument: false };
    volumes.push(volume);
    return volume;
  };
  for (const node of dividedByVolume(headings)) {
    const { name, subtitle } = splitHeading(node.source);
    const marker = markerIn(name, VOLUME_MARKER);
    const isEither = name.startsWith('第');
    const isSame = (known: OpenVolume) =>
      known.marker === marker ||
      ((isEither || known.isEither) && volumeNumber(known.title) === volumeNumber(name));
    const volume = marker
      ? (volumes.find(isSame) ?? openVolume(`卷${marker}`, isEither, marker))
      : (volumes.at(-1) ?? openVolume(name, false));
    for (const { title, body } of node.children) {
      if (title.includes('伏笔') && body) volume.foreshadows.push(...listItems(body));
    }
    const isFirst = !volume.hasDocument;
    volume.hasDocument = true;
    const act = markerIn(subtitle ?? '', ACT_MARKER);
    if (!act) {
      volume.docs.push(toDoc(node, subtitle, isFirst));
      continue;
    }
    const number = volume.acts.length + 1;
    const title = volume.marker ? `幕${volume.marker}-${number}` : `幕 ${act}`;
    volume.acts.push({ id: `${volume.id}-act${number}`, title, source: node.source });
  }
  return volumes.map(({ id, title, foreshadows, acts, docs }) => ({
    id,
    title,
    ...(foreshadows.length > 0 && { foreshadows }),
    ...(acts.length > 0 && { acts }),
    ...(docs.length > 0 && { docs }),
  }));
}

export const sourcesOf = (volume: unknown): JsonRecord[] =>
  isRecord(volume)
    ? [...listOf(volume.docs), ...listOf(volume.acts)].flatMap((told) =>
        isRecord(told) && isRecord(told.source) ? [told.source] : [],
      )
    : [];

const sourceOf = ({ source }: PlotAct | JsonRecord): JsonRecord => (isRecord(source) ? source : {});

/** What a volume is called behind its number, which changes with every one that comes before it. */
function volumeName(volume: PlotVolume | JsonRecord): string | undefined {
  const [first] = listOf(volume.docs);
  const { name, subtitle = '' } = splitHeading(isRecord(first) ? sourceOf(first) : {});
  const [own] = subtitle.split(/\s*[·•|｜：:\-—–]/);
  // 卷纲 says only what kind of document it is.
  const isNamed = own && volumeNumber(name) !== undefined && !/(?:纲|brief)$/i.test(own);
  return isNamed ? own : undefined;
}

/**
 * Which volume of the archive each volume of the documents is. One that has no documents any more is known
 * by its name alone.
 */
function pairVolumes(
  volumes: readonly PlotVolume[],
  known: readonly JsonRecord[],
): ReadonlyMap<PlotVolume, JsonRecord> {
  type Volume = PlotVolume | JsonRecord;
  const isThere = (volume: Volume) => {
    const sources = sourcesOf(volume);
    return sources.length === 0 || sources.some((source) => !source.isGone);
  };
  const numberIn = ({ title }: Volume) => volumeNumber(title)?.toString();
  const fileIn = (volume: Volume) => textOf(sourcesOf(volume)[0]?.file);
  // One of the documents that the agent has given a name of its own is still the one at its place.
  const placeIn = (volume: Volume) => {
    const place = known.indexOf(volume as JsonRecord);
    if (place < 0) return String(volumes.indexOf(volume as PlotVolume));
    const sources = sourcesOf(volume);
    const isRead = sources.length > 0 || listOf(volume.acts).length > 0;
    const isOwnName = sources.some(({ heading }) => heading === volume.title);
    const isRenamed = isRead && !isOwnName && !numberIn(volume);
    return isRenamed && known.length === volumes.length ? String(place) : undefined;
  };
  return pairRenamed<PlotVolume, JsonRecord>(volumes, known, [
    (volume) => volumeName(volume) ?? textOf(volume.title),
    ...keysOf(isThere, [numberIn, fileIn, placeIn]),
  ]);
}

/** Gives out ids by place that nobody in the archive has had. */
function freeIds(rows: readonly JsonRecord[], prefix: string): (place: number) => string {
  const taken = new Set(rows.map(({ id }) => id));
  return (place) => {
    let number = place;
    while (taken.has(`${prefix}${number}`)) number += 1;
    taken.add(`${prefix}${number}`);
    return `${prefix}${number}`;
  };
}

/** What an act is called behind its number, which changes with every one that comes before it. */
function actName(act: PlotAct | JsonRecord): string | undefined {
  const { subtitle = '' } = splitHeading(sourceOf(act));
  const name = subtitle.replace(ACT_MARKER, '').replace(/^[\s·•|｜:：\-—–]+/, '');
  return name || textOf(sourceOf(act).heading);
}

/** As for volumes. Rows without a document are known by their place alone. */
function keepActIds(
  acts: readonly PlotAct[],
  volume: JsonRecord | undefined,
  volumeId: string,
): PlotAct[] {
  const prefix = `${volumeId}-act`;
  const known = listOf(volume?.acts).filter(isRecord);
  const leftOut = listOf(volume?.leftOut);
  const mayBeRenamed = (act: PlotAct | JsonRecord) =>
    !isGone(act) && !leftOut.includes(actName(act));
  const told = known.filter(({ source }) => isRecord(source));
  const placed = known.filter((row) => !told.includes(row));
  const pairs = pairRenamed<PlotAct, JsonRecord>(acts, told, [
    actName,
    ...keysOf(mayBeRenamed, [(act) => textOf(sourceOf(act).file), () => '']),
  ]);
  const freeId = freeIds(known, prefix);
  return acts.map((act, index) => {
    const row = pairs.get(act) ?? placed.find(({ id }) => id === `${prefix}${index + 1}`);
    return { ...act, id: textOf(row?.id) ?? freeId(index + 1) };
  });
}

/**
 * A volume is numbered by its place, which changes when the author adds or drops another one. What
 * the archive knows of it hangs on its number, so a volume that was there keeps the one it had, and a
 * new one gets a number that nobody had.
 */
export function keepVolumeIds(volumes: readonly PlotVolume[], known: unknown): PlotVolume[] {
  const rows = listOf(known).filter(isRecord);
  const pairs = pairVolumes(volumes, rows);
  const freeId = freeIds(rows, 'vol');
  return volumes.map((volume, index) => {
    const row = pairs.get(volume);
    const id = textOf(row?.id) ?? freeId(index + 1);
    const acts = volume.acts && keepActIds(volume.acts, row, id);
    return { ...volume, id, ...(acts && { acts }) };
  });
}

/** The volumes of the archive, each with the number and the headings that its documents have now. */
export function withNewHeadings(
  known: readonly PlotVolume[],
  read: readonly PlotVolume[],
): PlotVolume[] {
  const present = new Map(keepVolumeIds(read, known).map((volume) => [volume.id, volume]));
  return known.map(({ leftOut: _, ...volume }) => {
    const { title, acts: told = [], docs = [] } = present.get(volume.id) ?? {};
    const sources = new Map(told.map(({ id, source }) => [id, source]));
    const acts = volume.acts?.map((act) => {
      const source = sources.get(act.id);
      return source ? { ...act, source } : asGone(act);
    });
    const documents = volume.docs?.map((doc) => {
      const isSame = (other: PlotDoc) =>
        other.source?.file === doc.source?.file || other.title === doc.title;
      const { title: called, source } = docs.find(isSame) ?? {};
      return called && source ? { ...doc, title: called, source } : asGone(doc);
    });
    const leftOut = told
      .filter(({ id }) => !volume.acts?.some((act) => act.id === id))
      .flatMap((act) => actName(act) ?? []);
    const [number, former] = [title, volume.title].map(volumeNumber);
    return {
      ...volume,
      ...(number && former && number !== former && { title }),
      ...(acts && { acts }),
      ...(leftOut.length > 0 && { leftOut }),
      ...(documents && { docs: documents }),
    };
  });
}

/** The acts that the documents have, and behind them those that only the agent has told. */
export function withToldActs(
  volumes: readonly PlotVolume[],
  read: readonly PlotVolume[],
  known: readonly PlotVolume[],
): PlotVolume[] {
  const actsOf = (list: readonly PlotVolume[], { id }: PlotVolume) =>
    list.find((volume) => volume.id === id)?.acts ?? [];
  return volumes.map((volume) => {
    const present = new Set(actsOf(read, volume).map(({ id }) => id));
    const written = (volume.acts ?? []).filter(({ id }) => present.has(id));
    const told = actsOf(known, volume).filter(({ id, source }) => !source && !present.has(id));
    const { acts: _, leftOut: __, ...others } = volume;
    const acts = [...written, ...told];
    return { ...others, ...(acts.length > 0 && { acts }) };
  });
}

/** Adds the volumes that the archive lacks, each behind the one that it follows in the documents. */
export function withNewVolumes(
  known: readonly PlotVolume[],
  read: readonly PlotVolume[],
): PlotVolume[] {
  const volumes = [...known];
  const placeOf = (volume: PlotVolume) => volumes.findIndex(({ id }) => id === volume.id);
  for (const [index, volume] of read.entries()) {
    const before = read.slice(0, index).findLast((other) => placeOf(other) >= 0);
    if (placeOf(volume) < 0) volumes.splice(before ? placeOf(before) + 1 : 0, 0, volume);
  }
  return volumes;
}
