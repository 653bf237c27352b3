/** What passes through a channel, as a function type: the page's arguments and the host's answer. */
export type Operation = (...args: never[]) => unknown;

export interface Request<F extends Operation = Operation> {
  readonly kind: 'request';
  readonly channel: string;
  /** What stands in for trailing arguments that the page leaves out. */
  readonly defaults?: readonly unknown[];
  /** Never there: it only carries the type, as `payload` does in a push. */
  readonly operation?: F;
}

export interface PageRequest<F extends Operation = Operation> extends Request<F> {
  readonly wantsPage: true;
}

export interface Push<Payload = unknown> {
  readonly kind: 'push';
  readonly channel: string;
  readonly payload?: Payload;
}

/** A page asks, the host answers once. */
export const request = <F extends Operation>(
  channel: string,
  options: Pick<Request, 'defaults'> = {},
): Request<F> => ({ kind: 'request', channel, ...options });

/** The same, but the host's function also learns which page asks, behind the arguments. */
export const pageRequest = <F extends Operation>(channel: string): PageRequest<F> => ({
  kind: 'request',
  channel,
  wantsPage: true,
});

/** The host tells one page or all of them; nothing is answered. */
export const push = <Payload = void>(channel: string): Push<Payload> => ({ kind: 'push', channel });

/** Operations by the name that the pages' method and the host's function share. */
export type Table = Readonly<Record<string, Request | Push>>;

type ArgumentsOf<Row> = Row extends Request<infer F> ? Parameters<F> : never;
type AnswerOf<Row> = Row extends Request<infer F> ? Awaited<ReturnType<F>> : never;
type PayloadOf<Row> = Row extends Push<infer Payload> ? Payload : never;

/** The object that a page sees: a method for each request, a subscription for each push. */
export type PageObject<T extends Table> = {
  readonly [Name in keyof T]: T[Name] extends Push
    ? (callback: (payload: PayloadOf<T[Name]>) => void) => () => void
    : (...args: ArgumentsOf<T[Name]>) => Promise<AnswerOf<T[Name]>>;
};

/** The functions that the host owes a table: one for each request. */
export type Served<T extends Table, Page> = {
  readonly [Name in keyof T as T[Name] extends Request ? Name : never]: (
    ...args: T[Name] extends PageRequest ? [...ArgumentsOf<T[Name]>, Page] : ArgumentsOf<T[Name]>
  ) => AnswerOf<T[Name]> | Promise<AnswerOf<T[Name]>>;
};

/** The arguments as the host's function takes them: gaps at the end filled with the defaults. */
export function fillDefaults(row: Request, args: readonly unknown[]): unknown[] {
  const defaults = row.defaults ?? [];
  return Array.from({ length: Math.max(args.length, defaults.length) }, (_, i) =>
    args[i] === undefined ? defaults[i] : args[i],
  );
}
