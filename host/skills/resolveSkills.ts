import { basename, join } from 'node:path';
import type { ProjectRecord } from '../../shared/records/project';
import { readPlainFile } from '../disk/plainFile';
import { appRootPath } from '../paths';
import { isUserSkillId } from './own/userSkillIndex';
import { resolveUserSkill } from './own/userSkills';
import type { ResolvedSkill } from './skillFolder';
import {
  collectSkills,
  compareSkills,
  isSkillKey,
  lockedVersion,
  resolvedSkillKey,
  type SkillCollection,
} from './skillSources';

/** A skill that a message asks for, with its whole text. */
export interface SkillInstruction {
  readonly name: string;
  readonly path: string;
  readonly text: string;
}

/** A skill that the agent may open by itself. */
export interface SkillMetadata {
  readonly name: string;
  readonly path: string;
  readonly description: string;
}

const namesOf = ({ manifest, rootPath }: ResolvedSkill): readonly string[] => [
  manifest.id,
  manifest.displayName ?? '',
  basename(rootPath),
  ...manifest.slashCommands,
];

/** How much of what stands behind a slash is a name: Chinese words may follow it at once. */
function namedLength(names: readonly string[], requested: string): number {
  const text = requested.toLowerCase();
  const named = names
    .map((name) => name.trim().toLowerCase())
    .filter(
      (name) =>
        name && text.startsWith(name) && /^(?:$|\p{Script=Han})/u.test(text.slice(name.length)),
    );
  return Math.max(0, ...named.map(({ length }) => length));
}

/** The skill with the longest name in the text, and of several with that name the first. */
function findNamed<Skill>(
  skills: readonly Skill[],
  requested: string,
  names: (skill: Skill) => readonly string[],
): Skill | undefined {
  const lengths = skills.map((skill) => namedLength(names(skill), requested));
  const longest = Math.max(1, ...lengths);
  return skills[lengths.indexOf(longest)];
}

const USER_KEY = 'user/';

/** Those of other people are known by their keys alone: anyone can give them any name. */
const isOfOthers = ({ source }: ResolvedSkill) => source === 'community';

/** What a key stands for, or a name in the scope of an expert. */
async function findSkill(
  { skills, config }: SkillCollection,
  requested: string,
): Promise<ResolvedSkill | undefined> {
  const name = requested.trim();
  if (name.startsWith(USER_KEY)) {
    const id = name.slice(USER_KEY.length);
    // Stories have addresses, too, such as "/user/login".
    return isUserSkillId(id) ? resolveUserSkill(id) : undefined;
  }
  const lock = lockedVersion(config, name);
  const inOrder = skills.toSorted((a, b) => compareSkills(a, b, lock));
  if (isSkillKey(name)) return inOrder.find((skill) => resolvedSkillKey(skill) === name);
  return findNamed(
    inOrder.filter((skill) => !isOfOthers(skill)),
    name,
    namesOf,
  );
}

/**
 * What the author means, who sees each skill by its name, and types that. Where several have one name,
 * the author's own come first, and those of other people last.
 */
async function findTypedSkill(
  installed: SkillCollection,
  typed: string,
): Promise<ResolvedSkill | undefined> {
  const name = typed.trim();
  if (isSkillKey(name)) return findSkill(installed, name);
  const { skills, own } = installed;
  const found = await findSkill(installed, name);
  const candidates = [
    // Of two of the author's, the newer.
    ...own
      .toReversed()
      .map(({ id, name }) => ({ names: [name], open: () => resolveUserSkill(id) })),
    ...[...(found ? [found] : []), ...skills.filter(isOfOthers)].map((skill) => ({
      names: namesOf(skill),
      open: () => skill,
    })),
  ];
  return findNamed(candidates, name, ({ names }) => names)?.open();
}

export const resolveSkill = async (
  project: ProjectRecord,
  requested: string,
): Promise<ResolvedSkill | undefined> => findTypedSkill(await collectSkills(project), requested);

/** The names of a message, with the key of this skill wherever one of them stands for it. */
export async function withSkillKey(
  project: ProjectRecord,
  names: readonly string[],
  key: string,
): Promise<readonly string[]> {
  if (names.every(isSkillKey)) return names;
  const installed = await collectSkills(project);
  const skills = await Promise.all(names.map((name) => findTypedSkill(installed, name)));
  return names.map((name, at) => {
    const skill = skills[at];
    return skill && resolvedSkillKey(skill) === key ? key : name;
  });
}

/** One answer for each name, in order. A key without a skill is passed over, a plain name is not. */
async function resolveEach<T>(
  names: readonly string[],
  find: (name: string) => Promise<ResolvedSkill | undefined>,
  found: (skill: ResolvedSkill) => T | Promise<T>,
  missing: (name: string) => T,
): Promise<T[]> {
  const answers = await Promise.all(
    names.map(async (name) => {
      const skill = await find(name);
      if (skill) return found(skill);
      return isSkillKey(name.trim()) ? undefined : missing(name);
    }),
  );
  return answers.filter((answer) => answer !== undefined);
}

const expectedFolder = (name: string) => join(appRootPath(), 'skills', name);

/** A skill that is asked for by several of its names is told once. */
export async function resolveSkillInstructions(
  names: readonly string[],
  installed: SkillCollection,
): Promise<SkillInstruction[]> {
  const skills = await resolveEach<SkillInstruction>(
    names,
    (name) => findTypedSkill(installed, name),
    async ({ name, rootPath, entryPath }) => ({
      name,
      path: rootPath,
      text: (await readPlainFile(entryPath)).toString(),
    }),
    (name) => ({
      name,
      path: expectedFolder(name),
      // Authors also write "夜 /外" and "甜 /虐".
      text: `Skill /${name} was requested, but no system or local SKILL.md was found. Where the message makes sense with "${name}" as an ordinary word, read it so: then no Skill is missing, and there is nothing to ask.`,
    }),
  );
  const paths = skills.map(({ path }) => path);
  return skills.filter(({ path }, at) => paths.indexOf(path) === at);
}

export const resolveSkillMetadata = (
  names: readonly string[],
  installed: SkillCollection,
): Promise<SkillMetadata[]> =>
  resolveEach(
    names,
    (name) => findSkill(installed, name),
    ({ name, entryPath, manifest }) => ({
      name,
      path: entryPath,
      description: manifest.description || 'No description provided.',
    }),
    (name) => ({
      name,
      path: join(expectedFolder(name), 'SKILL.md'),
      description: 'Skill metadata is unavailable; read its SKILL.md only if the task requires it.',
    }),
  );

/** The keys of all skills that a run may be offered when its expert sets no scope. */
export const listInstalledSkillNames = ({ skills }: SkillCollection): string[] => [
  ...new Set(skills.map(resolvedSkillKey)),
];

/** Where the host's own workflows find a skill that they rely on. */
export async function resolveSkillRootById(id: string): Promise<string | undefined> {
  const { skills } = await collectSkills();
  return skills
    .filter(({ manifest }) => manifest.id === id)
    .sort((a, b) => compareSkills(a, b, undefined))[0]?.rootPath;
}
