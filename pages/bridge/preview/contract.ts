import type { Quenda } from '../../../bridge/objects';

type Call = {
  [M in keyof Quenda]: Quenda[M] extends (...args: never[]) => Promise<unknown> ? M : never;
}[keyof Quenda];

/** What a page in a plain browser gets: an answer of the same kind, or a refusal. */
export type PreviewAnswers = {
  readonly [M in Call]?: (
    ...args: Parameters<Quenda[M]>
  ) => Awaited<ReturnType<Quenda[M]>> | ReturnType<Quenda[M]>;
};

export const refuses = (message: string) => (): never => {
  throw new Error(message);
};
