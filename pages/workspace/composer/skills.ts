/** What the composer needs to know of a skill. */
export interface ComposerSkill {
  readonly id: string;
  readonly name: string;
  readonly skillKey?: string;
  readonly description?: string;
  readonly path?: string;
  readonly source?: string;
  readonly installed?: boolean;
  readonly removed?: boolean;
  readonly availability?: string;
}

/** What stands behind the "/" when a message asks for the skill. */
export function skillDirectiveKey({ skillKey, id, name }: ComposerSkill): string {
  return skillKey || (/^[\w-]+$/.test(id) ? id : name);
}

const normalize = (name: string) => name.trim().toLowerCase();

/**
 * Whether a skill may be used; `allowedNames` is the scope of the chosen expert, if it has one.
 * Skills of other people are known by their key alone: anyone can give them any name.
 */
export function isSkillUsable(skill: ComposerSkill, allowedNames?: readonly string[]): boolean {
  const isReady = (skill.availability ?? 'ready') === 'ready';
  if (skill.installed === false || !isReady) return false;
  if (!allowedNames) return true;
  const isForeign = skill.source === 'community' || skill.source === 'user';
  const names = isForeign
    ? [skill.skillKey]
    : [skill.skillKey, skill.id, skill.name, skillDirectiveKey(skill)];
  const allowed = new Set(allowedNames.map(normalize).filter(Boolean));
  return names.some((name) => name !== undefined && allowed.has(normalize(name)));
}

/**
 * The skills that words of a draft can stand for. An author's own has a key that tells nobody anything:
 * its name shows whether it may be used here or not.
 */
export const draftSkills = <S extends ComposerSkill>(
  skills: readonly S[],
  usable: readonly S[],
): readonly S[] => [
  ...usable,
  ...skills.filter((skill) => skill.source === 'user' && !usable.includes(skill)),
];

export const skillTooltip = ({ name, removed }: ComposerSkill): string =>
  removed ? `${name}（已移除）` : name;

/** Finds the skill that a directive of a message names. One that is not installed is known by its key alone. */
export function skillOfDirective<S extends ComposerSkill>(
  skills: readonly S[],
  directive: string,
): S | undefined {
  const find = (named: (name: string) => boolean) =>
    skills.find(({ skillKey, id, name, installed }) =>
      (installed === false ? [skillKey] : [skillKey, id, name]).some(
        (known) => known !== undefined && named(known.trim()),
      ),
    );
  return (
    find((name) => name === directive) ??
    find((name) => name.toLowerCase() === directive.toLowerCase())
  );
}

const SOURCE_LABELS: Readonly<Record<string, string>> = {
  user: '我的',
  community: '社区',
  local: '本地',
};

export const skillSourceLabel = ({ source = '' }: ComposerSkill): string =>
  SOURCE_LABELS[source] ?? '内置';
