import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import { isRecord, listOf } from '../../shared/jsonValues';
import {
  type ExpertRecord,
  type LocalExpertInput,
  MAX_EXPERT_SKILLS,
  type SkillBinding,
} from '../../shared/records/expert';
import type { AgentRunInput } from '../../shared/records/run';
import { desktop } from '../desktop/port';
import { readJsonToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { listSkills } from '../skills/skillList';

const SCHEMA_VERSION = 1;
const MAX_KEY_LENGTH = 200;
const BINDABLE_KEY = /^(?:builtin|community|local|user)\/[\p{L}\p{N}_-]+$/u;

const filePath = () => join(desktop.app.getPath('userData'), 'experts', 'local-experts.json');

/** A file in a form that a newer version may have given it is refused: saving would empty it. */
async function readExperts(): Promise<ExpertRecord[]> {
  const stored = await readJsonToChange(filePath(), '我的专家', (value) => value);
  if (stored === null) return [];
  const isKnownForm =
    isRecord(stored) && stored.schemaVersion === SCHEMA_VERSION && Array.isArray(stored.experts);
  if (!isKnownForm) throw new Error('本地专家记录格式无效。');
  return (stored.experts as ExpertRecord[]).filter(isRecord);
}

/** The author's own experts. */
export const listLocalExperts = (): Promise<ExpertRecord[]> => inTurn(filePath(), readExperts);

function changeLocalExperts<T>(
  change: (experts: readonly ExpertRecord[]) => Promise<readonly [ExpertRecord[], T]>,
): Promise<T> {
  return inTurn(filePath(), async () => {
    const [experts, answer] = await change(await readExperts());
    await writeJsonFileAtomically(filePath(), { schemaVersion: SCHEMA_VERSION, experts });
    return answer;
  });
}

/** The skills that an expert can work with now, by key. */
async function availableSkills(projectId?: string): Promise<ReadonlyMap<string, string>> {
  const skills = await listSkills(projectId);
  return new Map(
    skills.flatMap(({ skillKey, name, installed, availability = 'ready' }) =>
      skillKey && installed && availability === 'ready' ? [[skillKey, name] as const] : [],
    ),
  );
}

function checkedText(value: unknown, label: string, maxLength: number, mayBeBlank = false): string {
  const text = value ?? (mayBeBlank ? '' : undefined);
  if (typeof text !== 'string' || text.length > maxLength || (!mayBeBlank && !text.trim())) {
    throw new Error(`${label}无效或超过长度限制。`);
  }
  return text.trim();
}

function checkBindings(
  value: unknown,
  available: ReadonlyMap<string, string>,
  earlier: readonly SkillBinding[],
): SkillBinding[] {
  if (!Array.isArray(value) || value.length > MAX_EXPERT_SKILLS) {
    throw new Error(`最多选择 ${MAX_EXPERT_SKILLS} 个技能。`);
  }
  const seen = new Set<string>();
  return listOf(value).map((binding) => {
    const key = isRecord(binding) ? binding.skillKey : undefined;
    const skillKey = checkedText(key, 'Skill 引用', MAX_KEY_LENGTH);
    if (!BINDABLE_KEY.test(skillKey) || seen.has(skillKey)) {
      throw new Error('Skill 引用无效或重复。');
    }
    seen.add(skillKey);
    // A skill that has gone stays bound: it may come back.
    const before = earlier.find((candidate) => candidate.skillKey === skillKey);
    const lastKnownName = available.get(skillKey) ?? before?.lastKnownName;
    if (lastKnownName === undefined) throw new Error('只能新增当前可用的 Skill，请先安装。');
    return { skillKey, lastKnownName };
  });
}

/** Saves a new expert, or an earlier one under its id; it then stands last. */
export function saveLocalExpert(
  projectId: string | undefined,
  input: LocalExpertInput,
  id?: string,
): Promise<ExpertRecord> {
  return changeLocalExperts(async (experts) => {
    const earlier = experts.find((expert) => expert.id === id);
    if (id && !earlier) throw new Error('该本地专家已不存在，请重新选择。');
    const name = checkedText(input.name, '名称', 100);
    const description = checkedText(input.description, '描述', 2000, true);
    const systemPrompt = checkedText(input.systemPrompt, '系统提示词', 50_000);
    const skillBindings = checkBindings(
      input.skillBindings,
      await availableSkills(projectId),
      earlier?.skillBindings ?? [],
    );
    const now = new Date().toISOString();
    const expert: ExpertRecord = {
      id: earlier?.id ?? `local-expert-${randomUUID()}`,
      origin: 'local',
      name,
      description,
      systemPrompt,
      skillBindings,
      skillNames: skillBindings.map(({ skillKey }) => skillKey),
      promptMode: 'append',
      enabled: true,
      samplePrompts: [],
      createdAt: earlier?.createdAt ?? now,
      updatedAt: now,
    };
    return [[...experts.filter((other) => other !== earlier), expert], expert];
  });
}

export function deleteLocalExpert(id: string): Promise<void> {
  return changeLocalExperts(async (experts) => {
    const others = experts.filter((expert) => expert.id !== id);
    if (others.length === experts.length) throw new Error('该本地专家已不存在。');
    return [others, undefined];
  });
}

/** Gives a message the persona and the skills of the author's expert. */
export async function resolveLocalExpertInput(
  input: AgentRunInput,
): Promise<{ readonly input: AgentRunInput; readonly missing: readonly string[] }> {
  if (!input.localExpertId) return { input, missing: [] };
  const expert = (await listLocalExperts()).find(({ id }) => id === input.localExpertId);
  if (!expert) throw new Error('该本地专家已删除，请重新选择专家后发送。');
  const available = await availableSkills(input.projectId);
  const bindings = expert.skillBindings ?? [];
  const allowedSkillNames = bindings
    .map(({ skillKey }) => skillKey)
    .filter((skillKey) => available.has(skillKey));
  return {
    input: {
      ...input,
      expertSystemPrompt: expert.systemPrompt,
      expertPromptMode: 'append',
      skillNames: [...allowedSkillNames, ...input.skillNames],
      allowedSkillNames,
    },
    missing: bindings
      .filter(({ skillKey }) => !available.has(skillKey))
      .map(({ lastKnownName }) => lastKnownName),
  };
}
