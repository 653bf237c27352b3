import { groupBy } from '../../../shared/groupBy';
import { twoDigits } from '../../../shared/numbers';
import type { BookLedger, LedgerRun } from '../../../shared/records/bookLedger';
import type { ActiveDeconstruction } from '../../../shared/records/deconstruction';
import { inNameOrder } from '../../../shared/sorting';
import { type RunOutcome, runOutcome } from './outcomeTexts';
import type { DeconstructionRecord } from './records';

/** One file of results. */
export interface ArtifactFile {
  readonly path: string;
  readonly title: string;
  /** Only the sample brings its text along; others are read when they are shown. */
  readonly content?: string;
}

export interface ArtifactTreeNode {
  readonly name: string;
  readonly path: string;
  readonly label?: string;
  readonly file?: ArtifactFile;
  readonly children: readonly ArtifactTreeNode[];
}

export const runOf = (id: string | null, ledger: BookLedger | null): LedgerRun | undefined =>
  ledger?.deconstruction.runs.find(({ runId }) => runId === id);

/** The folder of a run's results in the folder of its book. */
export const recordVersionDir = (
  id: string | null,
  ledger: BookLedger | null,
): string | undefined => (id && runOf(id, ledger)?.versionDir?.replace(/\/+$/, '')) || undefined;

export const isForcedRecord = (id: string, ledger: BookLedger | null): boolean =>
  runOf(id, ledger)?.qualityOverride === true;

/** The files of one version, with their paths in it. */
export function filesOfVersion(
  files: readonly ArtifactFile[],
  versionDir: string | undefined,
): readonly ArtifactFile[] {
  if (!versionDir) return [];
  const start = `${versionDir}/`;
  return files.flatMap((file) =>
    file.path.startsWith(start) ? [{ ...file, path: file.path.slice(start.length) }] : [],
  );
}

export type RecordStatusKind = 'ok' | 'part' | 'run' | 'stop' | 'fail';

const STATUS_KINDS: Readonly<Record<RunOutcome['key'], RecordStatusKind>> = {
  interrupted: 'stop',
  failed: 'fail',
  stopped: 'stop',
  running: 'run',
  'no-output': 'fail',
  partial: 'part',
  completed: 'ok',
};

/** The live runs know best, then the ledger, and at last what the page noted itself. */
export function recordStatusKind(
  { id, status }: Pick<DeconstructionRecord, 'id' | 'status'>,
  ledger: BookLedger | null,
  activeRuns: readonly ActiveDeconstruction[],
): RecordStatusKind {
  if (activeRuns.some(({ runId }) => runId === id)) return 'run';
  const run = runOf(id, ledger);
  if (run) return STATUS_KINDS[runOutcome(run).key];
  return status === 'stopped' ? 'stop' : 'ok';
}

/**
 * The number of the run as its folder bears it; else its place among those of the book. A run that the
 * library has no longer has none.
 */
export function versionLabel(
  record: DeconstructionRecord,
  records: readonly DeconstructionRecord[],
  ledger: BookLedger | null,
): string {
  const run = runOf(record.id, ledger);
  if (ledger && !run) return '—';
  const { taskId = '' } = run ?? {};
  return /^V\d+$/.test(taskId) ? taskId : `V${records.length - records.indexOf(record)}`;
}

/** 03-11 22:40; nothing for a time that cannot be read. */
export function shortTimeLabel(time: string): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '';
  const day = `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

const VERSION_FOLDER = /^(?:V(\d+)|task-\d+-[a-z0-9]+)-ch(\d+)-(\d+)$/;

/** "V1-ch001-030" is "V1 · 第 1–30 章". */
export function versionFolderLabel(name: string): string | undefined {
  const [, number, from, to] = VERSION_FOLDER.exec(name.trim()) ?? [];
  if (!from || !to) return undefined;
  const range = `第 ${Number(from)}–${Number(to)} 章`;
  return number ? `V${Number(number)} · ${range}` : range;
}

/** Folders before files; what a run noted for itself comes behind what it has found. */
const rankOf = ({ name, children }: ArtifactTreeNode) =>
  children.length === 0 ? 2 : Number(name.startsWith('_'));

/** Each level by name. */
export function buildArtifactTree(
  files: readonly ArtifactFile[],
  depth = 0,
): readonly ArtifactTreeNode[] {
  const partsOf = (path = '') => path.split('/').filter(Boolean);
  const deeper = files.filter(({ path }) => partsOf(path).length > depth);
  const groups = groupBy(deeper, ({ path }) => partsOf(path)[depth] ?? '');
  const nodes = Array.from(groups, ([name, inside]): ArtifactTreeNode => {
    const parts = partsOf(inside[0]?.path);
    const file = inside.find(({ path }) => partsOf(path).length === depth + 1);
    const label = depth === 0 ? versionFolderLabel(name) : undefined;
    return {
      name,
      path: parts.slice(0, depth + 1).join('/'),
      ...(label && { label }),
      ...(file && { file }),
      children: buildArtifactTree(inside, depth + 1),
    };
  });
  return inNameOrder(nodes, ({ name }) => name).sort((a, b) => rankOf(a) - rankOf(b));
}

const isAt = (path: string, end: string) => path === end || path.endsWith(`/${end}`);

/** The file that is meant by a path, which may leave out the version: the chosen one's own comes first. */
export function resolveFile(
  files: readonly ArtifactFile[],
  path: string,
  versionDir?: string,
): ArtifactFile | undefined {
  const own = versionDir ? files.filter((file) => file.path.startsWith(`${versionDir}/`)) : [];
  return (
    files.find((file) => file.path === `${versionDir}/${path}`) ??
    files.find((file) => file.path === path) ??
    own.find((file) => isAt(file.path, path)) ??
    files.find((file) => isAt(file.path, path)) ??
    own.find((file) => isAt(file.path, '索引.md')) ??
    files.find((file) => isAt(file.path, '索引.md')) ??
    files[0]
  );
}

const FRONT_MATTER = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
const FRONT_PAIR = /^([A-Za-z0-9_-]+) *[:：] *(?! )(.*)$/;
const QUOTE_LINE = /^>[ \t]*(?=\S)/;
/** What ends like a sentence is one: mostly somebody in the story says it. */
const QUOTE_PAIR = /^([^:：]{1,12}) *[:：] *(?! )(.*[^。！？!?…”」』])$/;
const HEADER_LINES = 8;

type ArtifactPair = readonly [key: string, value: string];

const pairsIn = (lines: readonly string[], form: RegExp): readonly ArtifactPair[] =>
  lines.flatMap((line) => {
    const [, key, value] = form.exec(line.trim()) ?? [];
    return key === undefined || value === undefined ? [] : [[key.trim(), value.trim()] as const];
  });

/** What a file says of itself at its top, and the text without it. */
export function splitArtifactHeader(text: string): {
  readonly pairs: readonly ArtifactPair[];
  readonly body: string;
} {
  const [block = '', inner = ''] = FRONT_MATTER.exec(text) ?? [];
  const front = pairsIn(inner.split('\n'), FRONT_PAIR);
  if (front.length > 0) return { pairs: front, body: text.slice(block.length) };
  const lines = text.split(/\r?\n/);
  const at = lines.slice(0, HEADER_LINES).findIndex((line) => QUOTE_LINE.test(line));
  const quote = lines[at]?.replace(QUOTE_LINE, '') ?? '';
  const parts = quote.split(/[｜|]/).filter((part) => part.trim());
  const pairs = pairsIn(parts, QUOTE_PAIR);
  // A line that says anything else stays in the text.
  return pairs.length > 0 && pairs.length === parts.length
    ? { pairs, body: lines.toSpliced(at, 1).join('\n') }
    : { pairs: [], body: text };
}
