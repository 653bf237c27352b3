import { join } from 'node:path';
import { fallbackExperts } from '../../shared/builtInExperts';
import { isRecord, type JsonRecord, listOf, textOf, uniqueTextsOf } from '../../shared/jsonValues';
import type { ExpertRecord } from '../../shared/records/expert';
import { ACCOUNT_BASE_URL } from '../addresses';
import { desktop } from '../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';
import { readSiteJson } from '../publicSite';

const TIMEOUT_MS = 8000;
const MAX_SAMPLE_PROMPTS = 5;

const address = (
  process.env.INKLOOM_EXPERTS_URL ||
  process.env.INKLOOM_EXPERTS_CONFIG_URL ||
  `${ACCOUNT_BASE_URL}/api/experts`
).trim();

function toExpert(record: JsonRecord): ExpertRecord | undefined {
  const name = textOf(record.name);
  if (!name) return undefined;
  const skillNames = uniqueTextsOf(record.skillNames ?? record.skill_names);
  const onlySkill = textOf(record.skillName ?? record.skill_name);
  const sortOrder = record.sortOrder ?? record.sort_order;
  const hasOrder = sortOrder !== undefined && sortOrder !== null && sortOrder !== '';
  return {
    id: textOf(record.id) ?? name,
    origin: 'official',
    name,
    description: textOf(record.description),
    skillNames: skillNames.length === 0 && onlySkill ? [onlySkill] : skillNames,
    systemPrompt: textOf(record.systemPrompt ?? record.system_prompt),
    promptMode: (record.promptMode ?? record.prompt_mode) === 'replace' ? 'replace' : 'append',
    enabled: Boolean(record.enabled ?? record.is_enabled),
    sortOrder: hasOrder && Number.isFinite(Number(sortOrder)) ? Number(sortOrder) : undefined,
    samplePrompts: uniqueTextsOf(record.samplePrompts ?? record.sample_prompts).slice(
      0,
      MAX_SAMPLE_PROMPTS,
    ),
    createdAt: textOf(record.createdAt ?? record.created_at),
    updatedAt: textOf(record.updatedAt ?? record.updated_at),
  };
}

/** The service's experts in their order, whatever of its forms the answer has. */
export function normalizeExperts(answer: unknown): ExpertRecord[] {
  return listOf(isRecord(answer) ? answer.experts : answer)
    .filter(isRecord)
    .map(toExpert)
    .filter((expert) => expert !== undefined)
    .sort(
      (a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || a.name.localeCompare(b.name, 'zh-CN'),
    );
}

const lastAnswerPath = () =>
  join(desktop.app.getPath('userData'), 'experts', 'official-experts.json');

async function fetchExperts(): Promise<ExpertRecord[]> {
  if (!address) return [];
  const answer = await readSiteJson(address, '专家', TIMEOUT_MS);
  const experts = normalizeExperts(answer);
  if (experts.length > 0) await writeJsonFileAtomically(lastAnswerPath(), answer).catch(() => {});
  return experts;
}

/** Whoever starts without a network finds the experts of their conversations all the same. */
const lastKnownExperts = async () => normalizeExperts(await readJsonFile(lastAnswerPath()));

/** Never empty: the built-in expert stands in for a service that names none. */
export async function listOfficialExperts(): Promise<ExpertRecord[]> {
  const experts = await fetchExperts().catch(lastKnownExperts);
  if (experts.length > 0) return experts;
  return fallbackExperts.map((expert) => ({ ...expert, origin: 'official' }));
}
