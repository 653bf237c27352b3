import type { Desktop, Frame, Page } from '../port';
import { encode } from './wire';

type Handler = Parameters<Desktop['ipcMain']['handle']>[1];
type SyncHandler = Parameters<Desktop['ipcMain']['on']>[1];

export type Answer = { readonly value: string } | { readonly error: string };

/** The host's end of the calls that pages make. */
export class IpcMain {
  readonly #handlers = new Map<string, Handler>();
  readonly #syncHandlers = new Map<string, SyncHandler>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#handlers.set(channel, handler);
  }

  on(channel: string, handler: SyncHandler): void {
    this.#syncHandlers.set(channel, handler);
  }

  async answer(
    channel: string,
    sender: Page,
    senderFrame: Frame,
    args: readonly unknown[],
  ): Promise<Answer> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return { value: encode(await handler({ sender, senderFrame }, ...args)) };
    } catch (error) {
      return { error: `Error invoking remote method '${channel}': ${error}` };
    }
  }

  answerNow(channel: string, sender: Page, senderFrame: Frame): unknown {
    const call = { sender, senderFrame, returnValue: null as unknown };
    this.#syncHandlers.get(channel)?.(call);
    return call.returnValue;
  }
}
