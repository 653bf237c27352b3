import { withPlainTitle } from '../../../lib/archive/bookTitle';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { DramaDomainSection, ProjectDomain } from '../../../shared/records/archive';
import {
  type DomainAgentResult,
  enforceArchiveEnums,
  parseProjectSitePayload,
  readDomainAgentResult,
} from './agentResult';
import { findFormFaults } from './archiveBlocks';
import {
  applyProjectSiteEdits,
  type ProjectSiteEditError,
  resolveProjectSitePath,
} from './archivePaths';
import { normalizeDomain } from './domainRecord';
import { mergeDramaDomain, normalizeDramaDomain } from './dramaSection';
import { callAsNow, callOthersAsNow } from './formerNames';
import { mergeDomainAgentResult, withCharacterVisuals } from './merge';
import { MAX_DOMAIN_TODOS } from './todos';

/** What one report wants changed in the archive. */
export interface ArchiveUpdate {
  readonly result: DomainAgentResult | null;
  readonly drama?: DramaDomainSection;
  readonly edits: readonly unknown[];
}

/** What a call of the update tool wants, or a block in the reply. */
export function readSiteCall(payload: JsonRecord): ArchiveUpdate {
  const drama = normalizeDramaDomain(payload.drama);
  return {
    result: readDomainAgentResult(payload),
    ...(drama && { drama }),
    edits: listOf(payload.edits),
  };
}

/** What a round reports, call by call. A block in the reply has its say where the tool was silent. */
export function readReports(calls: readonly JsonRecord[], block: string | null): ArchiveUpdate[] {
  const updates = calls.map(readSiteCall);
  const { result, drama, edits } = readSiteCall(parseProjectSitePayload(block ?? '') ?? {});
  const isSilent = (says: (update: ArchiveUpdate) => unknown) => !updates.some(says);
  const inReply: ArchiveUpdate = {
    result: isSilent((update) => update.result) ? result : null,
    ...(drama && isSilent((update) => update.drama) && { drama }),
    edits: isSilent((update) => update.edits.length > 0) ? edits : [],
  };
  return [...updates, inReply].filter(
    (update) => update.result || update.drama || update.edits.length > 0,
  );
}

const isGone = (domain: ProjectDomain, edit: unknown): boolean =>
  isRecord(edit) &&
  edit.op === 'delete' &&
  resolveProjectSitePath(domain, String(edit.path)) === undefined;

/**
 * What is left to do of a report: another run, or a look at the documents, may have dropped the same
 * rows meanwhile.
 */
export function withoutDoneEdits(domain: ProjectDomain, update: ArchiveUpdate): ArchiveUpdate {
  const called = callAsNow(domain, update);
  return { ...called, edits: called.edits.filter((edit) => !isGone(domain, edit)) };
}

/** Where an edit writes, in the form by which the allowed words are known; none outside the pages. */
export function wordPathOf({ path, op, value, fields }: JsonRecord): string | undefined {
  const [root, ...members] = String(path)
    .replace(/\[[^\]]{0,299}\]/g, '[]/')
    .split('/')
    .filter(Boolean);
  const isRow = op === 'append' && !Array.isArray(value ?? fields);
  return root === 'archive' ? `${members.join('.')}${isRow ? '[]' : ''}` : undefined;
}

/** The edit without words that are not allowed: what stands in their places is better than nothing. */
function withAllowedWords(edit: unknown): unknown[] {
  const wordPath = isRecord(edit) ? wordPathOf(edit) : undefined;
  if (!isRecord(edit) || wordPath === undefined) return [edit];
  const key = edit.value === undefined ? 'fields' : 'value';
  const value = enforceArchiveEnums(edit[key], wordPath);
  return edit[key] !== undefined && value === undefined ? [] : [{ ...edit, [key]: value }];
}

export interface UpdatedArchive {
  readonly domain: ProjectDomain;
  /** Nothing may be stored when there are any. */
  readonly errors: readonly ProjectSiteEditError[];
}

/** Where an update spoils the archive. What was wrong before is not this update's fault. */
function findNewFaults(before: ProjectDomain, after: unknown): readonly ProjectSiteEditError[] {
  const faults = findFormFaults(after);
  if (faults.length === 0) return faults;
  const known = findFormFaults(before).map(({ path, error }) => path + error);
  return faults.filter(({ path, error }) => !known.includes(path + error));
}

/** First what the report says as a whole, then its single edits. */
export function applyArchiveUpdate(domain: ProjectDomain, update: ArchiveUpdate): UpdatedArchive {
  const { result, edits } = callAsNow(domain, update);
  const drama = mergeDramaDomain(domain.drama, update.drama);
  const merged: ProjectDomain = {
    ...mergeDomainAgentResult(domain, result),
    ...(drama && { drama }),
    ...(result?.cover && { cover: result.cover }),
  };
  // A list that leaves out a part of a rule has dropped it already.
  const left = edits.filter((edit) => isGone(domain, edit) || !isGone(merged, edit));
  const edited = applyProjectSiteEdits(merged, left.flatMap(withAllowedWords));
  const faults = findNewFaults(domain, edited.domain);
  const tooMany = listOf(edited.domain.todos).length > MAX_DOMAIN_TODOS;
  const errors = [
    ...edited.errors,
    ...faults,
    ...(tooMany ? [{ path: '/todos', error: `待办最多 ${MAX_DOMAIN_TODOS} 条` }] : []),
  ];
  const cleaned = errors.length > 0 ? null : normalizeDomain(edited.domain);
  if (!cleaned) {
    const lost = { path: '/archive', error: '总档的 archive 和 binding 不能删除' };
    return { domain, errors: errors.length > 0 ? errors : [lost] };
  }
  const called = callOthersAsNow(cleaned);
  const archive = withPlainTitle(called.archive);
  return {
    domain: { ...called, archive: edits.length > 0 ? withCharacterVisuals(archive) : archive },
    errors,
  };
}
