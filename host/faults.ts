import { messageOf } from '../shared/messageOf';
import { note } from './devLog';

/**
 * A fault in one task ends no other, and the log tells of it. To one that nobody hears Electron opens a
 * box of its own, in English.
 */
export function outliveFaults(): void {
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(fault, (reason: unknown) => {
      const error = (reason instanceof Error && reason.stack) || messageOf(reason);
      note({ scope: 'app.fault', message: fault, level: 'error', data: { error } });
    });
  }
}
