import type { ExpertRecord } from '../../../shared/records/expert';
import type { SkillRecord } from '../../../shared/records/skill';
import { byExpertOrder } from '../../stores/conversationModes';

const SHOWN_SKILLS = 3;

export const NO_DESCRIPTION = '为特定任务提供专属指导与协助。';

export const isLocal = ({ origin }: ExpertRecord): boolean => origin === 'local';
const enabledOnes = (experts: readonly ExpertRecord[]) => experts.filter(({ enabled }) => enabled);

export const officialExperts = (experts: readonly ExpertRecord[]): ExpertRecord[] =>
  enabledOnes(experts)
    .filter((expert) => !isLocal(expert))
    .sort(byExpertOrder);
export const localExperts = (experts: readonly ExpertRecord[]): ExpertRecord[] =>
  enabledOnes(experts).filter(isLocal);

/** Those in the composer's menu come first, then the maker's, then the author's own. */
export function pinList(
  experts: readonly ExpertRecord[],
  pinnedIds: readonly string[],
): ExpertRecord[] {
  const isOff = ({ id }: ExpertRecord) => Number(!pinnedIds.includes(id));
  return enabledOnes(experts).sort(
    (a, b) => isOff(a) - isOff(b) || Number(isLocal(a)) - Number(isLocal(b)) || byExpertOrder(a, b),
  );
}

/** What an expert is good at, by the names of the first skills. */
export function expertSkillLabels(
  { skillNames }: ExpertRecord,
  skills: readonly SkillRecord[],
): string[] {
  const names = skillNames.map((key) => {
    const skill = skills.find(({ skillKey, id }) => skillKey === key || id === key);
    if (skill?.removed) return '';
    return skill?.name.replace(/（[^（）]*）/g, '').trim() ?? '';
  });
  return [...new Set(names.filter(Boolean))].slice(0, SHOWN_SKILLS);
}
