import { afterEach, expect, test, vi } from 'vitest';
import { onceReleased } from './onceReleased';

const { platform } = process;
const runOn = (value: string) => Object.defineProperty(process, 'platform', { value });
afterEach(() => runOn(platform));

test.each([
  ['win32', 'EPERM', 3],
  ['win32', 'ENOENT', 1],
  ['linux', 'EPERM', 1],
])('on %s, %s ends a change after %i tries at most', async (system, code, tries) => {
  runOn(system);
  const refusal = Object.assign(new Error(code), { code });
  const change = vi.fn().mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
  await onceReleased(change).catch(() => {});
  expect(change).toHaveBeenCalledTimes(tries);
});
