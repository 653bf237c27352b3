import { isAbsolutePath } from '../../shared/paths';
import type { RunReference } from '../../shared/records/run';

const ATTACHABLE: ReadonlySet<RunReference['kind']> = new Set([
  'external-file',
  'selection',
  'image',
]);

/** What an author attaches to a message, beside what the words themselves name. */
export const isAttachment = ({ kind }: RunReference): boolean => ATTACHABLE.has(kind);

const start = (text = '') => text.slice(0, 120);

/** Two references with one key are the same thing, attached twice. */
export function externalReferenceKey(reference: RunReference): string {
  const { id, kind, path, label, range, comment, content } = reference;
  if (id) return id;
  const place = path || label;
  if (kind !== 'selection') return `${kind}:${place}`;
  const lines = range ? `${range.startLine}-${range.endLine}` : 'unknown';
  return [kind, place, lines, start(comment), start(content)].join(':');
}

export function withReferences(
  attached: readonly RunReference[],
  added: readonly RunReference[],
): readonly RunReference[] {
  const byKey = new Map(attached.map((reference) => [externalReferenceKey(reference), reference]));
  for (const reference of added) {
    const key = externalReferenceKey(reference);
    if (isAttachment(reference) && !byKey.has(key)) byKey.set(key, reference);
  }
  return [...byKey.values()];
}

/** As another work has to name it: there the path of a passage would lead to another document, or to none. */
export const namedFrom =
  (folderPath: string) =>
  (reference: RunReference): RunReference => {
    const { kind, path = '' } = reference;
    const isInside = kind === 'selection' && path !== '' && !isAbsolutePath(path);
    return isInside && folderPath ? { ...reference, path: `${folderPath}/${path}` } : reference;
  };
