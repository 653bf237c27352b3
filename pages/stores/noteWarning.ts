import { bridge } from '../bridge/bridge';
import { errorText } from './errorText';

/** Leaves a trace of what went wrong behind the author's back; nothing waits for it. */
export function noteWarning(
  message: string,
  error: unknown,
  data: Readonly<Record<string, unknown>> = {},
): void {
  bridge
    .logDevEvent({
      scope: 'renderer.runtime',
      message,
      level: 'warn',
      data: { ...data, message: errorText(error) },
    })
    .catch(() => {});
}
