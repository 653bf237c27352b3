import { isRecord, type JsonRecord, parseJson } from '../../../shared/jsonValues';
import {
  ARCHIVE_PAGE_KEYS,
  parseProjectSitePayload,
  readDomainAgentResult,
  reportedPages,
} from './agentResult';
import { ARCHIVE_BLOCKS, fieldsOf } from './archiveBlocks';

/** What marks the fenced block in which the agent reports on the archive. */
export const PROJECT_SITE_BLOCK_INFO = 'inkloom-project-site';

const PROJECT_SITE_TOP_LEVEL_KEYS = [
  'profile',
  'pages',
  'archive',
  'view',
  'todos',
  'cover',
  ...ARCHIVE_PAGE_KEYS,
];

const FENCE = '```';

export interface ProjectSiteBlockExtraction {
  /** The JSON text of the report, as the agent wrote it. */
  readonly payload: string | null;
  /** The reply as the author is to see it. */
  readonly content: string;
}

function isProjectSitePayloadText(text: string): boolean {
  const value = parseJson(text);
  return isRecord(value) && PROJECT_SITE_TOP_LEVEL_KEYS.some((key) => Object.hasOwn(value, key));
}

/** Where the block's body ends. A text inside its JSON may quote a fence, which closes nothing. */
function endOfBody(reply: string, start: number): number {
  const first = reply.indexOf(FENCE, start);
  for (let end = first; end >= 0; end = reply.indexOf(FENCE, end + 1)) {
    if (parseJson(reply.slice(start, end)) !== undefined) return end;
  }
  return first;
}

interface Found {
  readonly rest: string;
  readonly payload?: string;
}

/** Takes every marked block out. The last usable one counts, else the first one that is not. */
function takeFencedBlocks(reply: string): Found | undefined {
  const opening = /```([^\r\n`]*)\r?\n/g;
  const kept: string[] = [];
  const payloads: string[] = [];
  let keptUpTo = 0;
  for (let found = opening.exec(reply); found; found = opening.exec(reply)) {
    const start = opening.lastIndex;
    const isMarked = (found[1] ?? '').toLowerCase().includes(PROJECT_SITE_BLOCK_INFO);
    const end = isMarked ? endOfBody(reply, start) : reply.indexOf(FENCE, start);
    if (end < 0) break;
    opening.lastIndex = end + FENCE.length;
    if (!isMarked) continue;
    kept.push(reply.slice(keptUpTo, found.index));
    payloads.push(reply.slice(start, end));
    keptUpTo = opening.lastIndex;
  }
  if (payloads.length === 0) return undefined;
  return {
    rest: kept.join('') + reply.slice(keptUpTo),
    payload: payloads.findLast(isProjectSitePayloadText) ?? payloads[0],
  };
}

/** A block whose closing fence never came takes the rest of the reply with it. */
function takeUnclosedBlock(reply: string): Found | undefined {
  const marker = reply.lastIndexOf(PROJECT_SITE_BLOCK_INFO);
  const lineStart = reply.lastIndexOf('\n', marker) + 1;
  const brace = reply.indexOf('{', marker);
  if (marker < 0 || brace < 0 || /[^ \t`]/.test(reply.slice(lineStart, marker))) return undefined;
  const payload = reply.slice(brace).trim();
  return {
    rest: reply.slice(0, lineStart).trimEnd(),
    ...(isProjectSitePayloadText(payload) && { payload }),
  };
}

const TEXTS_AND_BRACES = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)|[{}]/gs;

/** The outermost objects of a text. An unbalanced brace or quote hides those behind it. */
function outerObjects(text: string): { readonly start: number; readonly end?: number }[] {
  const objects: { start: number; end?: number }[] = [];
  let depth = 0;
  for (const { 0: found, index } of text.matchAll(TEXTS_AND_BRACES)) {
    if (found === '{' && depth === 0) objects.push({ start: index });
    if (found === '{') depth += 1;
    if (found === '}') depth -= 1;
    const open = objects.at(-1);
    if (found === '}' && depth === 0 && open) open.end ??= index;
  }
  return objects;
}

/** What the archive has a place for, on one of its pages or in its profile. */
const membersOf = (page: string): readonly string[] =>
  ARCHIVE_BLOCKS.flatMap(({ path, entry }) => {
    const [, , owner, member] = path.split('/');
    if (owner !== page) return [];
    return member ? [member] : fieldsOf(entry).map(({ name }) => name);
  });

/** Whether a text tells the archive something, and nothing that this could not keep. */
function isReport(text: string): boolean {
  const payload = parseProjectSitePayload(text);
  if (!payload || !readDomainAgentResult(payload)) return false;
  const said: JsonRecord = { ...reportedPages(payload), profile: payload.profile };
  return [...ARCHIVE_PAGE_KEYS, 'profile'].every((page) =>
    Object.keys(said[page] ?? {}).every((member) => membersOf(page).includes(member)),
  );
}

/**
 * An object that ends the reply without any fence around it. Other JSON is the author's to read:
 * "characters" may also be the answer to a question.
 */
function takeBareObject(reply: string): Found | undefined {
  const text = reply.trimEnd();
  const last = text.endsWith('}') ? outerObjects(text).at(-1) : undefined;
  const payload = text.slice(last?.start);
  if (last?.end !== text.length - 1 || !isReport(payload)) return undefined;
  return { rest: text.slice(0, last.start).trimEnd(), payload };
}

/** Separates the agent's report on the archive from the reply that the author reads. */
export function extractProjectSiteBlock(reply: string): ProjectSiteBlockExtraction {
  const fenced = takeFencedBlocks(reply);
  const unclosed = takeUnclosedBlock(fenced?.rest ?? reply);
  const bare = takeBareObject(unclosed?.rest ?? fenced?.rest ?? reply);
  const last = bare ?? unclosed ?? fenced;
  if (!last) return { payload: null, content: reply };
  return {
    payload: bare?.payload ?? unclosed?.payload ?? fenced?.payload ?? null,
    content: last.rest.trimEnd(),
  };
}

const FRAGMENT_START = new RegExp(
  `\\{\\s*"(?:${PROJECT_SITE_TOP_LEVEL_KEYS.join('|')})"\\s*:`,
  'g',
);

/** Cuts off the report that a stopped run was still writing; a finished one stays as it is. */
export function stripProjectSiteFragment(reply: string): string {
  const start = [...reply.matchAll(FRAGMENT_START)]
    .map(({ index }) => index)
    .find((index) => outerObjects(reply.slice(index))[0]?.end === undefined);
  return start === undefined ? reply : reply.slice(0, start).trimEnd();
}
