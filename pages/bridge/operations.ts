import type { Quenda } from '../../bridge/objects';
import type { previewAnswers } from './preview/answers';
import { bridgeFor } from './targets';

type Call = keyof typeof previewAnswers;
type Subscription = Extract<keyof Quenda, `on${string}`>;
type AnyOperation = (...args: readonly unknown[]) => unknown;

/** Only a page without a host needs these, or one whose host is older than the operation. */
const previewAnswer = async (name: Call) =>
  (await import('./preview/answers')).previewAnswers[name] as AnyOperation;

/**
 * Makes one function for each name: it finds who serves the call, anew each time, and passes the
 * arguments, the answer and the failure on as they are.
 * @param idOf the id that decides about it; without one the desktop serves the call
 */
export function operations<M extends Call>(
  names: readonly M[],
  idOf: (...args: readonly unknown[]) => string | undefined = () => undefined,
): Pick<Quenda, M> {
  const bind =
    (name: M) =>
    async (...args: readonly unknown[]) => {
      const target = bridgeFor(idOf(...args)) as Record<string, AnyOperation> | undefined;
      return (target?.[name] ?? (await previewAnswer(name)))(...args);
    };
  return Object.fromEntries(names.map((name) => [name, bind(name)])) as unknown as Pick<Quenda, M>;
}

/** The same for what the host pushes; in a plain browser nothing ever comes. */
export function subscriptions<M extends Subscription>(...names: readonly M[]): Pick<Quenda, M> {
  const bind = (name: M) => (callback: (payload: never) => void) => {
    const subscribe = bridgeFor()?.[name] as ((callback: unknown) => () => void) | undefined;
    return subscribe?.(callback) ?? (() => {});
  };
  return Object.fromEntries(names.map((name) => [name, bind(name)])) as unknown as Pick<Quenda, M>;
}

/** Routes by the first argument: the id of a project or a run. */
export const byFirstId = (id: unknown): string | undefined =>
  typeof id === 'string' ? id : undefined;
