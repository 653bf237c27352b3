import { DRAMA_PITCH_URL } from '../../shared/addresses';
import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import type { DramaPitch, DramaPitchList } from '../../shared/records/feeds';
import { publicAddress, readSiteJson } from '../publicSite';

const TIMEOUT_MS = 5000;

function pitchFrom(value: unknown): DramaPitch | undefined {
  const id = isRecord(value) ? Number(value.id ?? Number.NaN) : Number.NaN;
  if (!isRecord(value) || !Number.isInteger(id)) return undefined;
  return {
    id,
    platform: textOf(value.platform) ?? '收稿平台',
    editor: textOf(value.editor) ?? '',
    pay: textOf(value.pay) ?? '价格面议',
    preferences: textOf(value.preferences) ?? '',
    status: textOf(value.status) ?? '在招',
    category: textOf(value.category) ?? '征稿',
    url: textOf(value.url) ?? '',
  };
}

export function dramaPitchFrom(answer: unknown): DramaPitchList {
  const record = isRecord(answer) ? answer : {};
  return {
    items: listOf(record.items)
      .map(pitchFrom)
      .filter((pitch) => pitch !== undefined),
    allUrl: textOf(record.allUrl) ?? DRAMA_PITCH_URL,
  };
}

/** Who looks for scripts of short dramas; nobody when the site cannot be asked. */
export const listDramaPitch = (): Promise<DramaPitchList> =>
  readSiteJson(publicAddress('/api/drama-pitch'), '征稿', TIMEOUT_MS)
    .catch(() => undefined)
    .then(dramaPitchFrom);
