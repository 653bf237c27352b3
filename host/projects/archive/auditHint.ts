import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isMarkdownPath } from '../../../shared/fileKinds';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ArchiveRole, ProjectDomain } from '../../../shared/records/archive';
import { decodeDocument } from '../../workspace/documents';
import { parseCharacters } from './people';
import { scanProjectFiles } from './projectScan';

const CHARACTER_DOC_PATH = /人物|角色/;
const CHARACTER_DOC_EXCLUDE = /^\.inkloom\/|章纲|正文|日志|剧情/;
const MAX_DOCUMENTS = 5;
const MAX_DOCUMENT_BYTES = 512 * 1024;
const MAX_HINT_ROLES = 5;

const KIND_LABEL: ReadonlyMap<unknown, string> = new Map([
  ['lead', '主角'],
  ['support', '配角'],
  ['villain', '反派'],
  ['idea', '构思'],
]);

const labelOf = (kind: unknown) => KIND_LABEL.get(kind) ?? String(kind);

/** In what the documents and the archive differ about people, as one line of a run's prompt. */
export function formatArchiveAuditHint(
  people: readonly ArchiveRole[],
  archived: readonly JsonRecord[],
): string {
  const missing: string[] = [];
  const mismatched: string[] = [];
  for (const { name, kind } of people) {
    const role = archived.find(
      (known) =>
        known.name === name || (typeof known.title === 'string' && known.title.trim() === name),
    );
    const stored = role?.kind ?? 'idea';
    if (!role) missing.push(kind ? `${name}（${labelOf(kind)}）` : name);
    else if (kind && kind !== stored) {
      mismatched.push(`${name} 应为${labelOf(kind)}，档案写成${labelOf(stored)}`);
    }
  }
  const parts = [
    { label: '档案缺少', entries: missing },
    { label: '归类不符', entries: mismatched },
  ]
    .filter(({ entries }) => entries.length > 0)
    .map(({ label, entries }) => `${label}：${entries.slice(0, MAX_HINT_ROLES).join('、')}`);
  if (parts.length === 0) return '';
  return `档案对账（宿主自动生成）：${parts.join('；')}。本轮结束前请核对 characters.roles，按人物文档补齐缺失人物并修正归类；没有变化则保持现状。`;
}

async function readPeople(root: string): Promise<ArchiveRole[]> {
  const documents = (await scanProjectFiles(root))
    .filter(
      ({ relPath, size }) =>
        isMarkdownPath(relPath) &&
        CHARACTER_DOC_PATH.test(relPath) &&
        !CHARACTER_DOC_EXCLUDE.test(relPath) &&
        size <= MAX_DOCUMENT_BYTES,
    )
    .slice(0, MAX_DOCUMENTS);
  const people = new Map<string, ArchiveRole>();
  for (const { relPath } of documents) {
    const text = await readFile(join(root, relPath)).then(decodeDocument, () => undefined);
    const roles = text === undefined ? [] : parseCharacters(text, relPath);
    for (const role of roles) if (!people.has(role.name)) people.set(role.name, role);
  }
  return [...people.values()];
}

/** Empty while the archive knows nobody: a new project needs no reminder. */
export async function buildArchiveAuditHint(
  domain: ProjectDomain | null,
  root: string,
): Promise<string> {
  const archived = listOf(domain?.archive.characters?.roles).filter(isRecord);
  return archived.length > 0 ? formatArchiveAuditHint(await readPeople(root), archived) : '';
}
