import type { Quenda } from '../../bridge/objects';
import { bridgeFor } from './targets';

type Call = {
  [M in keyof Quenda]: Quenda[M] extends (...args: never[]) => Promise<unknown> ? M : never;
}[keyof Quenda];
type Subscription = Extract<keyof Quenda, `on${string}`>;

/** What a page in a plain browser gets: an answer of the same kind, or a refusal. */
type PreviewAnswers<M extends Call> = {
  readonly [K in M]: (
    ...args: Parameters<Quenda[K]>
  ) => Awaited<ReturnType<Quenda[K]>> | ReturnType<Quenda[K]>;
};

/**
 * Makes one function for each row: it finds who serves the call, anew each time, and passes the
 * arguments, the answer and the failure on as they are.
 * @param idOf the id that decides about it; without one the desktop serves the call
 */
export function operations<M extends Call>(
  previewAnswers: PreviewAnswers<M>,
  idOf: (...args: readonly unknown[]) => string | undefined = () => undefined,
): Pick<Quenda, M> {
  type AnyOperation = (...args: readonly unknown[]) => unknown;
  const bind =
    (name: string, preview: AnyOperation) =>
    async (...args: readonly unknown[]) => {
      const target = bridgeFor(idOf(...args)) as Record<string, AnyOperation> | undefined;
      return (target?.[name] ?? preview)(...args);
    };
  return Object.fromEntries(
    Object.entries(previewAnswers).map(([name, preview]) => [
      name,
      bind(name, preview as AnyOperation),
    ]),
  ) as unknown as Pick<Quenda, M>;
}

/** The same for what the host pushes; in a plain browser nothing ever comes. */
export function subscriptions<M extends Subscription>(...names: readonly M[]): Pick<Quenda, M> {
  const bind = (name: M) => (callback: (payload: never) => void) => {
    const subscribe = bridgeFor()?.[name] as ((callback: unknown) => () => void) | undefined;
    return subscribe?.(callback) ?? (() => {});
  };
  return Object.fromEntries(names.map((name) => [name, bind(name)])) as unknown as Pick<Quenda, M>;
}

export const refuses = (message: string) => (): never => {
  throw new Error(message);
};

/** Routes by the first argument: the id of a project or a run. */
export const byFirstId = (id: unknown): string | undefined =>
  typeof id === 'string' ? id : undefined;
