/** What a channel does, as a function type: its arguments, and what the host answers. */
export type Operation = (...args: never[]) => unknown;

/** A page asks, the host answers once. */
export interface Request<F extends Operation = Operation> {
  readonly kind: 'request';
  readonly channel: string;
  /** What stands in for trailing arguments that the page leaves out. */
  readonly defaults?: readonly unknown[];
  /** Never there: it only carries the type. The same goes for `payload` below. */
  readonly operation?: F;
}

/** The same, but the host's function also learns which page asks, behind the arguments. */
export interface PageRequest<F extends Operation = Operation> extends Request<F> {
  readonly wantsPage: true;
}

/** The host tells one page or all of them; nothing is answered. */
export interface Push<Payload = unknown> {
  readonly kind: 'push';
  readonly channel: string;
  readonly payload?: Payload;
}

export const request = <F extends Operation>(
  channel: string,
  options: Pick<Request, 'defaults'> = {},
): Request<F> => ({ kind: 'request', channel, ...options });

export const pageRequest = <F extends Operation>(channel: string): PageRequest<F> => ({
  kind: 'request',
  channel,
  wantsPage: true,
});

export const push = <Payload = void>(channel: string): Push<Payload> => ({ kind: 'push', channel });

export type Table = Readonly<Record<string, Request | Push>>;

type OperationOf<R> = R extends Request<infer F> ? F : never;
type PayloadOf<P> = P extends Push<infer Payload> ? Payload : never;

/** The object that a page sees: one method for each row of the table. */
export type PageObject<T extends Table> = {
  readonly [M in keyof T]: T[M] extends Push
    ? (callback: (payload: PayloadOf<T[M]>) => void) => () => void
    : (...args: Parameters<OperationOf<T[M]>>) => Promise<Awaited<ReturnType<OperationOf<T[M]>>>>;
};

/** The functions that the host owes a table: one for each request in it. */
export type Served<T extends Table, Page> = {
  readonly [M in keyof T as T[M] extends Request ? M : never]: (
    ...args: T[M] extends PageRequest
      ? [...Parameters<OperationOf<T[M]>>, Page]
      : Parameters<OperationOf<T[M]>>
  ) => ReturnType<OperationOf<T[M]>> | Promise<Awaited<ReturnType<OperationOf<T[M]>>>>;
};

/** The arguments as the host's function takes them: gaps at the end filled with the defaults. */
export function fillDefaults(row: Request, args: readonly unknown[]): unknown[] {
  const defaults = row.defaults ?? [];
  return Array.from({ length: Math.max(args.length, defaults.length) }, (_, i) =>
    args[i] === undefined ? defaults[i] : args[i],
  );
}
