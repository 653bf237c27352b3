import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import {
  ZERO_STATE_TASKS,
  type ZeroStateExample,
  type ZeroStateExamples,
  type ZeroStateLabels,
  type ZeroStateTask,
} from '../../shared/records/feeds';
import type { ProjectScene } from '../../shared/records/project';
import { publicAddress, readSiteJson } from '../publicSite';

const TIMEOUT_MS = 5000;
const scenes: readonly unknown[] = ['novel', 'short-drama'] satisfies ProjectScene[];
const tasks: readonly unknown[] = ZERO_STATE_TASKS;

function exampleFrom(value: unknown): ZeroStateExample | undefined {
  const text = isRecord(value) && textOf(value.text);
  if (!text) return undefined;
  return {
    text,
    prompt: textOf(value.prompt) ?? text,
    note: textOf(value.note) ?? null,
    expertAlias: textOf(value.expertAlias) ?? null,
  };
}

/** Beginnings for one kind of task. The one feed that fails: the page then says so. */
export async function getZeroStateExamples(
  scene: ProjectScene,
  task: ZeroStateTask,
): Promise<ZeroStateExamples> {
  if (!scenes.includes(scene) || !tasks.includes(task)) return { scene, task, examples: [] };
  const address = publicAddress('/api/writing/zero-state', { scene, task });
  const answer = await readSiteJson(address, '零态案例', TIMEOUT_MS);
  const examples = listOf(isRecord(answer) ? answer.examples : undefined)
    .map(exampleFrom)
    .filter((example) => example !== undefined);
  return { scene, task, examples };
}

function labelsFrom(answer: unknown): ZeroStateLabels {
  const labels = isRecord(answer) && isRecord(answer.labels) ? answer.labels : {};
  return {
    labels: Object.fromEntries(
      ZERO_STATE_TASKS.map((task) => [task, textOf(labels[task])]).filter(([, label]) => label),
    ),
  };
}

/** What the tasks are called for one kind of work, where the site has its own words. */
export async function getZeroStateLabels(scene: ProjectScene): Promise<ZeroStateLabels> {
  if (!scenes.includes(scene)) return { labels: {} };
  const address = publicAddress('/api/writing/zero-state/labels', { scene });
  return readSiteJson(address, '零态名称', TIMEOUT_MS).then(labelsFrom, () => ({ labels: {} }));
}
