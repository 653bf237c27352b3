import type { PlotAct, PlotDoc, PlotVolume } from '../../../shared/records/archive';
import { type HeadingNode, listItems } from './headings';

const VOLUME_MARKER = /^卷\s*([0-9一二三四五六七八九十百]+)/;
const ACT_MARKER = /^幕\s*([0-9一二三四五六七八九十]+)/;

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
