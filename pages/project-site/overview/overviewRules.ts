import { withoutTitleMarks } from '../../../lib/archive/bookTitle';
import {
  capListItems,
  clampText,
  type DomainViewSection,
  findHeroFieldSpec,
  type HeroFieldId,
  listLimitOf,
} from '../../../shared/pageViews';
import type { DomainProfile, DomainTodo } from '../../../shared/records/archive';
import type { OverviewPhase, OverviewStage, ProjectFacts } from '../../../shared/records/facts';
import type { OverviewCopy } from './overviewTexts';

const PAIRED_SECTION_IDS: readonly string[] = ['todos', 'rhythm'];
const PHASE_MAX_CHARS = 30;
const IDLE_NOTICE_MIN_DAYS = 7;

/** To-dos and rhythm stand side by side where they follow each other; all others by themselves. */
export function pairOverviewSections(
  sections: readonly DomainViewSection[],
): readonly (readonly DomainViewSection[])[] {
  const rows: DomainViewSection[][] = [];
  for (const section of sections) {
    const before = rows.at(-1);
    const isPair =
      before?.length === 1 &&
      [before[0]?.id, section.id].every((id) => PAIRED_SECTION_IDS.includes(id ?? ''));
    if (isPair) before.push(section);
    else rows.push([section]);
  }
  return rows;
}

/** Where the work stands: the stage that its author names, else the last one that has begun. */
export function currentStageIndex(
  stages: readonly OverviewStage[],
  phase: OverviewPhase | undefined,
): number {
  const named = phase?.stage?.trim();
  const index = named ? stages.findIndex(({ label }) => label === named) : -1;
  return index >= 0 ? index : stages.findLastIndex(({ started }) => started);
}

export function stagesNote(
  stages: readonly OverviewStage[],
  phase: OverviewPhase | undefined,
): string {
  const path = stages.map(({ label }) => label).join(' → ');
  return phase?.value ? `当前阶段 ${clampText(phase.value, PHASE_MAX_CHARS)} · ${path}` : path;
}

export function heroFieldValue(
  field: HeroFieldId,
  profile: DomainProfile | undefined,
  { storyFields }: Pick<OverviewCopy, 'storyFields'>,
): string {
  const members = field === 'storyLine' ? storyFields : [field];
  const value = members.map((member) => profile?.[member]?.trim()).find(Boolean) ?? '';
  // Many authors call the folder of a work 《雾渡》.
  const shown = field === 'name' ? withoutTitleMarks(value) : value;
  return clampText(shown, findHeroFieldSpec(field)?.maxChars ?? 0);
}

export interface TodoItem {
  readonly key: string;
  readonly label: string;
  readonly note?: string;
  /** What the composer gets. */
  readonly prompt: string;
  readonly scope: 'short' | 'long';
}

const toTodoItem = ({ label, note, prompt, scope }: DomainTodo, index: number): TodoItem => ({
  key: `domain-${index}-${label}`,
  label: clampText(label, listLimitOf('todos').maxChars),
  note,
  prompt: prompt?.trim() || label,
  scope: scope === 'long' ? 'long' : 'short',
});

/** What follows from the last conversation comes first, also when there is no room for the rest. */
export function groupTodos(todos: readonly DomainTodo[], limit: number | undefined) {
  const all = todos.map(toTodoItem);
  const inScope = (items: readonly TodoItem[], wanted: TodoItem['scope']) =>
    items.filter(({ scope }) => scope === wanted);
  const ordered = [...inScope(all, 'short'), ...inScope(all, 'long')];
  const { items, hidden } = capListItems(ordered, 'todos', limit);
  return { short: inScope(items, 'short'), long: inScope(items, 'long'), hidden };
}

/**
 * The age of the project's record alone would make a work young that was begun elsewhere, and that of its chapters one
 * that began with weeks of outlines.
 */
export const updateDays = ({
  developmentDays: { days, alternates },
  days: { streak },
}: Pick<ProjectFacts, 'developmentDays' | 'days'>): number =>
  Math.max(days, streak, ...alternates.map((alternate) => alternate.days));

export const idleNoticeText = (days: number | undefined): string =>
  days !== undefined && Number.isFinite(days) && days >= IDLE_NOTICE_MIN_DAYS
    ? `距上次写作 ${Math.floor(days)} 天`
    : '';
