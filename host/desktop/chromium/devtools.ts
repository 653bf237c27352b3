import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
/** Beside the browser's own events, `ended` tells that the page itself has gone. */
type Events = ProtocolMapping.Events & { readonly ended: [] };
type Listener = (params: never) => void;

/** One page, or the browser itself, as its debugging pipe shows it. */
export class DevToolsSession {
  readonly #listeners = new Map<string, Listener[]>();

  constructor(
    private readonly connection: DevToolsConnection,
    readonly id?: string,
  ) {}

  send<M extends keyof Commands>(
    method: M,
    ...[params]: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    return this.connection.send(method, params, this.id) as Promise<Commands[M]['returnType']>;
  }

  /** For a command whose end does not matter: what it is about may have gone meanwhile. */
  tell<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  /** The session of a frame that the browser keeps apart from its page. */
  frame = (id: string): DevToolsSession => this.connection.session(id);

  on<E extends keyof Events>(event: E, listener: (...params: Events[E]) => void): void {
    const listeners = this.#listeners.get(event) ?? [];
    this.#listeners.set(event, [...listeners, listener as unknown as Listener]);
  }

  emit(event: string, params: never): void {
    for (const listener of this.#listeners.get(event) ?? []) listener(params);
  }
}

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly sessionId?: string;
  readonly params?: never;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

/** The browser's debugging pipe: JSON messages, each ended by a zero byte. */
export class DevToolsConnection {
  readonly browser = new DevToolsSession(this);
  readonly #sessions = new Map<string | undefined, DevToolsSession>([[undefined, this.browser]]);
  readonly #waiting = new Map<
    number,
    { readonly resolve: (result: unknown) => void; readonly reject: (error: Error) => void }
  >();
  #lastId = 0;
  #closed = false;
  #chunks: Buffer[] = [];

  constructor(
    private readonly input: Writable,
    output: Readable,
  ) {
    input.on('error', () => this.#close());
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    output.on('close', () => this.#close());
  }

  session(id: string): DevToolsSession {
    const session = this.#sessions.get(id) ?? new DevToolsSession(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  forget(session: DevToolsSession): void {
    this.#sessions.delete(session.id);
  }

  send(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      if (this.#closed) return reject(new Error('The browser has closed.'));
      this.#waiting.set(id, { resolve, reject });
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#chunks, chunk.subarray(start, end)]).toString('utf8');
      this.#chunks = [];
      start = end + 1;
      this.#receive(JSON.parse(text) as Message);
    }
    this.#chunks.push(chunk.subarray(start));
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      this.#sessions.get(message.sessionId)?.emit(message.method ?? '', message.params as never);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(message.error.message));
    else waiting?.resolve(message.result);
  }

  #close(): void {
    this.#closed = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('The browser has closed.'));
    this.#waiting.clear();
  }
}
