import { parsePeople } from '../../../lib/archive/people';
import {
  characterPaths,
  groupDramaDocuments,
  type WorkDocuments,
} from '../../../lib/archive/skeleton';
import { ROLE_LABELS as KIND_LABEL } from '../../../shared/characterGraph';
import { isMarkdownPath } from '../../../shared/fileKinds';
import { isFilledText } from '../../../shared/jsonValues';
import { inOneLine } from '../../../shared/paths';
import type { ArchiveRole, ProjectDomain } from '../../../shared/records/archive';
import { simplified } from '../../../shared/simplified';
import { meetDocuments } from './meet';
import { describeFiles } from './projectScan';
import { documentsOf } from './skeleton';

const CHARACTER_DOC_PATH = /人物|角色/;
/** Among them what tells of other books, of how people are written, or of what they were once. */
const CHARACTER_DOC_EXCLUDE =
  /^\.inkloom\/|章纲|正文|日志|剧情|资料|素材|参考|拆书|拆解|对标|范文|模板|扮演|塑造|写法|技巧|教程|系统|体系|原型|命名|旧稿|旧版|废稿|备份/;
const MAX_DOCUMENTS = 5;
const MAX_DOCUMENT_BYTES = 512 * 1024;
const MAX_HINT_ROLES = 5;

/** In what the documents and the archive differ about people, as one line of a run's prompt. */
export function formatArchiveAuditHint(
  people: readonly ArchiveRole[],
  domain: Pick<ProjectDomain, 'archive' | 'told'>,
): string {
  const missing: string[] = [];
  const mismatched: string[] = [];
  const { roles } = meetDocuments(domain, { characters: { roles: people } });
  const rows = new Map(domain.archive.characters?.roles?.map((row) => [row.name, row]));
  for (const [index, { name, kind }] of people.entries()) {
    const role = rows.get(roles[index]?.row ?? '');
    const stored = role?.kind ?? 'idea';
    if (!role) missing.push(kind ? `${name}（${KIND_LABEL[kind]}）` : name);
    else if (kind && kind !== stored) {
      mismatched.push(`${name} 应为${KIND_LABEL[kind]}，档案写成${KIND_LABEL[stored] ?? stored}`);
    }
  }
  const parts = [
    { label: '档案缺少', entries: missing },
    { label: '归类不符', entries: mismatched },
  ]
    .filter(({ entries }) => entries.length > 0)
    .map(({ label, entries }) => `${label}：${entries.slice(0, MAX_HINT_ROLES).join('、')}`);
  if (parts.length === 0) return '';
  return inOneLine(
    `档案对账（宿主自动生成）：${parts.join('；')}。本轮结束前请核对 characters.roles，按人物文档补齐缺失人物并修正归类；没有变化则保持现状。`,
  );
}

const tellsOfPeople = (path: string) =>
  isMarkdownPath(path) &&
  CHARACTER_DOC_PATH.test(path) &&
  !CHARACTER_DOC_EXCLUDE.test(simplified(path));

/** Those that the archive reads; where it has none, any that is called so. */
function novelPaths(documents: WorkDocuments): readonly string[] {
  const read = characterPaths(documents);
  return (read.length > 0 ? read : documents.paths).filter(tellsOfPeople);
}

/** What the documents tell of people, read as the archive reads them: else the two would never agree. */
async function readPeople(root: string, domain: ProjectDomain): Promise<ArchiveRole[]> {
  const documents = await documentsOf(root);
  const isDrama = domain.template === 'short-drama';
  const telling = isDrama
    ? (await groupDramaDocuments(documents)).characters.map(({ path }) => path)
    : novelPaths(documents);
  const entries = (await describeFiles(root, telling))
    .filter(({ size }) => size <= MAX_DOCUMENT_BYTES)
    .slice(0, MAX_DOCUMENTS);
  const read = await Promise.all(
    entries.map(async ({ relPath }) => ({ path: relPath, text: await documents.read(relPath) })),
  );
  const filled = read.filter(({ text }) => isFilledText(text));
  const apart = filled.flatMap((document) => parsePeople([document], isDrama));
  // The lead of the first part may be a teacher in the second: then the documents leave it to the agent.
  const isLeftOpen = ({ name, kind }: ArchiveRole) =>
    apart.some((one) => one.name === name && one.kind && one.kind !== kind);
  return parsePeople(filled, isDrama, domain.told?.roles).map((person) =>
    isLeftOpen(person) ? { ...person, kind: undefined } : person,
  );
}

/** Empty while the archive knows nobody: a new project needs no reminder. */
export async function buildArchiveAuditHint(
  domain: ProjectDomain | null,
  root: string,
): Promise<string> {
  if (!domain?.archive.characters?.roles?.length) return '';
  return formatArchiveAuditHint(await readPeople(root, domain), domain);
}
