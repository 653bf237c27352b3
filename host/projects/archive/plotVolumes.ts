import { withComparableNumbers } from '../../../lib/numerals';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type { PlotAct, PlotDoc, PlotVolume } from '../../../shared/records/archive';
import { byCodeUnits } from '../../../shared/sorting';
import { type HeadingNode, listItems } from './headings';

/** 卷一 and 第一卷 mark the same volume. */
const VOLUME_MARKER =
  /^(?:卷\s*([0-9一二三四五六七八九十百]+)|第\s*([0-9一二三四五六七八九十百]+)\s*卷)/;
const ACT_MARKER = /^(?:幕\s*([0-9一二三四五六七八九十]+)|第\s*([0-9一二三四五六七八九十]+)\s*幕)/;

function markerIn(text: string, pattern: RegExp): string | undefined {
  const [, behind, between] = pattern.exec(text) ?? [];
  return behind ?? between;
}

const NUMERALS = /[0-9]+|(?<=[卷幕第])[零一二三四五六七八九十百]+/g;

/** By their names, with 卷2 before 卷10 and 卷二 before 卷三. */
export const sortPlotPaths = (paths: readonly string[]): string[] =>
  paths
    .map((path) => ({ path, key: withComparableNumbers(path, NUMERALS) }))
    .sort((a, b) => byCodeUnits(a.key, b.key))
    .map(({ path }) => path);

/** "卷一 · 承包烂尾庙" names a volume and says more about it. */
function splitTitle(title: string): { readonly name: string; readonly subtitle?: string } {
  const [, name, subtitle] = /^(.+?)[·•|｜:：\-—–](.+)$/.exec(title) ?? [];
  return { name: (name ?? title).trim(), ...(subtitle?.trim() && { subtitle: subtitle.trim() }) };
}

interface OpenVolume {
  readonly id: string;
  readonly title: string;
  /** As the author writes it: 卷1 and 卷一 are two volumes. */
  readonly marker?: string;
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

/** Volumes with their acts and documents, from the top headings of all plot documents in order. */
export function toPlotVolumes(nodes: readonly HeadingNode[]): PlotVolume[] {
  const volumes: OpenVolume[] = [];
  const openVolume = (title: string, marker?: string): OpenVolume => {
    const id = `vol${volumes.length + 1}`;
    const lists = { foreshadows: [], acts: [], docs: [] };
    const volume = { id, title, ...(marker && { marker }), ...lists, hasDocument: false };
    volumes.push(volume);
    return volume;
  };
  for (const node of nodes) {
    const { name, subtitle } = splitTitle(node.title);
    const marker = markerIn(name, VOLUME_MARKER);
    const volume = marker
      ? (volumes.find((known) => known.marker === marker) ?? openVolume(`卷${marker}`, marker))
      : (volumes.at(-1) ?? openVolume(name));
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
    volume.acts.push({ id: `${volume.id}-act${number}`, title });
  }
  return volumes.map(({ id, title, foreshadows, acts, docs }) => ({
    id,
    title,
    ...(foreshadows.length > 0 && { foreshadows }),
    ...(acts.length > 0 && { acts }),
    ...(docs.length > 0 && { docs }),
  }));
}

/**
 * A volume is numbered by its place, which changes when the author adds or drops another one. What
 * the archive knows of it hangs on its number, so a volume that was there keeps the one it had.
 */
export function keepVolumeIds(volumes: readonly PlotVolume[], known: unknown): PlotVolume[] {
  const titles = volumes.map(({ title }) => title);
  const ids = new Map(
    listOf(known)
      .filter(isRecord)
      .filter(({ title }) => titles.some((present) => present === title))
      .map(({ title, id }) => [title, id]),
  );
  const taken = new Set<unknown>(ids.values());
  const freeId = (place: number): string =>
    taken.has(`vol${place}`) ? freeId(place + 1) : `vol${place}`;
  return volumes.map((volume, index) => {
    const knownId = ids.get(volume.title);
    const id = typeof knownId === 'string' ? knownId : freeId(index + 1);
    taken.add(id);
    const acts = volume.acts?.map((act) => ({ ...act, id: act.id.replace(volume.id, id) }));
    return { ...volume, id, ...(acts && { acts }) };
  });
}
