import { byCodeUnits } from '../../../shared/codeUnits';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type { PlotAct, PlotDoc, PlotVolume } from '../../../shared/records/archive';
import { type HeadingNode, listItems } from './headings';

const VOLUME_MARKER = /^卷\s*([0-9一二三四五六七八九十百]+)/;
const ACT_MARKER = /^幕\s*([0-9一二三四五六七八九十]+)/;

const DIGITS = '零一二三四五六七八九';

/** 二十三 and 23 are one number. */
function valueOfNumeral(numeral: string): number {
  if (/^[0-9]/.test(numeral)) return Number(numeral);
  let value = 0;
  let digit = 0;
  for (const character of numeral) {
    const unit = { 十: 10, 百: 100 }[character];
    value += unit ? (digit || 1) * unit : 0;
    digit = unit ? 0 : DIGITS.indexOf(character);
  }
  return value + digit;
}

/** By their names, with 卷2 before 卷10 and 卷二 before 卷三. */
export function sortPlotPaths(paths: readonly string[]): string[] {
  const numeral = /[0-9]+|(?<=[卷幕第])[零一二三四五六七八九十百]+/g;
  const keyOf = (path: string) =>
    path.replace(numeral, (found) => String(valueOfNumeral(found)).padStart(9, '0'));
  return paths
    .map((path) => ({ path, key: keyOf(path) }))
    .sort((a, b) => byCodeUnits(a.key, b.key))
    .map(({ path }) => path);
}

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
    const marker = VOLUME_MARKER.exec(name)?.[1];
    const volume = marker
      ? (volumes.find((known) => known.marker === marker) ?? openVolume(`卷${marker}`, marker))
      : (volumes.at(-1) ?? openVolume(name));
    for (const { title, body } of node.children) {
      if (title.includes('伏笔') && body) volume.foreshadows.push(...listItems(body));
    }
    const isFirst = !volume.hasDocument;
    volume.hasDocument = true;
    const act = ACT_MARKER.exec(subtitle ?? '')?.[1];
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
