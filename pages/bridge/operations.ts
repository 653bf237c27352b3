import { quendaTable } from '../../bridge/channels';
import * as agent from '../../bridge/channels/agent';
import { fileChannels } from '../../bridge/channels/files';
import * as projects from '../../bridge/channels/projects';
import { skillChannels, skillRegistryChannels } from '../../bridge/channels/skills';
import type { Quenda } from '../../bridge/objects';
import { isRecord, textOf } from '../../shared/jsonValues';
import type { previewAnswers } from './preview/answers';
import { bridgeFor } from './targets';

type Call = keyof typeof previewAnswers;
type Subscription = Extract<keyof Quenda, `on${string}`>;
type AnyOperation = (...args: readonly unknown[]) => unknown;
type Answers = Readonly<Record<string, AnyOperation | undefined>>;

/** What is asked about works and runs: those with a cloud id are asked for in the cloud. */
const aboutWorks: Readonly<Record<string, unknown>> = {
  ...projects.projectChannels,
  ...projects.projectSiteChannels,
  ...projects.projectFactsChannels,
  ...projects.projectTransferChannels,
  ...fileChannels,
  ...agent.runChannels,
  ...agent.runFeedbackChannels,
  ...agent.goalChannels,
  ...skillChannels,
  ...skillRegistryChannels,
};

const idIn = (argument: unknown): string | undefined =>
  textOf(isRecord(argument) ? argument.projectId : argument);

/**
 * Finds who serves the call, anew each time. Only a page without a host needs a preview's answer, or
 * one whose host is older than the operation.
 */
const call =
  (name: string): AnyOperation =>
  async (...args) => {
    const target = bridgeFor(name in aboutWorks ? idIn(args[0]) : undefined) as Answers | undefined;
    const answers = target?.[name] ? target : (await import('./preview/answers')).previewAnswers;
    return (answers as Answers)[name]?.(...args);
  };

/** In a plain browser nothing ever comes. */
const subscription =
  (name: string): AnyOperation =>
  (listener) => {
    const target = bridgeFor() as Answers | undefined;
    return target?.[name]?.(listener) ?? (() => {});
  };

/** Each row of the channel table as a function that passes arguments, answer and failure on as they are. */
export const operations = Object.fromEntries(
  Object.entries(quendaTable).map(([name, { kind }]) => [
    name,
    kind === 'push' ? subscription(name) : call(name),
  ]),
) as unknown as Pick<Quenda, Call | Subscription>;
