import { listOf } from '../../../shared/jsonValues';
import type { DramaDomainSection, ProjectDomain } from '../../../shared/records/archive';
import {
  ARCHIVE_PAGE_KEYS,
  type DomainAgentResult,
  enforceArchiveEnums,
  parseDomainAgentResult,
  parseProjectSitePayload,
} from './agentResult';
import { findFormFaults } from './archiveBlocks';
import { applyProjectSiteEdits, type ProjectSiteEditError } from './archivePaths';
import { normalizeDomain } from './domainRecord';
import { mergeDramaDomain, normalizeDramaDomain } from './dramaSection';
import { mergeDomainAgentResult, withCharacterVisuals } from './merge';
import { MAX_DOMAIN_TODOS } from './todos';

/** Everything that one round of a run wants changed in the archive. */
export interface ArchiveUpdate {
  readonly result: DomainAgentResult | null;
  readonly drama?: DramaDomainSection;
  readonly edits: readonly unknown[];
}

/** Reads the agent's reports, the more trusted one first; null when none of them says anything. */
export function readArchiveUpdate(reports: readonly (string | null)[]): ArchiveUpdate | null {
  const given = reports.filter((report) => report !== null);
  const payloads = given.map(parseProjectSitePayload);
  const result = given.map(parseDomainAgentResult).find(Boolean) ?? null;
  const drama = payloads.map((payload) => normalizeDramaDomain(payload?.drama)).find(Boolean);
  const edits = payloads.map((payload) => listOf(payload?.edits)).find(({ length }) => length > 0);
  if (!result && !drama && !edits) return null;
  return { result, ...(drama && { drama }), edits: edits ?? [] };
}

export interface UpdatedArchive {
  readonly domain: ProjectDomain;
  /** Nothing may be stored when there are any. */
  readonly errors: readonly ProjectSiteEditError[];
}

function withAllowedWords(domain: ProjectDomain): ProjectDomain {
  const pages = ARCHIVE_PAGE_KEYS.flatMap((key) =>
    domain.archive[key] ? [[key, enforceArchiveEnums(domain.archive[key], key)] as const] : [],
  );
  return { ...domain, archive: { ...domain.archive, ...Object.fromEntries(pages) } };
}

/** Where an update spoils the archive. What was wrong before is not this update's fault. */
function findNewFaults(before: ProjectDomain, after: unknown): ProjectSiteEditError[] {
  const known = findFormFaults(before).map(({ path, error }) => path + error);
  return findFormFaults(after).filter(({ path, error }) => !known.includes(path + error));
}

/** First what the report says as a whole, then its single edits. */
export function applyArchiveUpdate(domain: ProjectDomain, update: ArchiveUpdate): UpdatedArchive {
  const { result, edits } = update;
  const drama = mergeDramaDomain(domain.drama, update.drama);
  const merged: ProjectDomain = {
    ...mergeDomainAgentResult(domain, result),
    ...(drama && { drama }),
    ...(result?.cover && { cover: result.cover }),
  };
  const edited = applyProjectSiteEdits(merged, edits);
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
  const allowed = withAllowedWords(cleaned);
  const isRearranged = edits.length > 0;
  return {
    domain: isRearranged ? { ...allowed, archive: withCharacterVisuals(allowed.archive) } : allowed,
    errors,
  };
}
