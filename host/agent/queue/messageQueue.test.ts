import { expect, test, vi } from 'vitest';
import type { DesktopAuthState } from '../../../shared/records/account';
import { registerRun } from '../activeRuns';

const pauseAll = vi.hoisted(() => vi.fn());
vi.mock('./conversationQueue', () => ({
  ConversationQueue: class {
    pauseAll = pauseAll;
    cancelRun = async () => {
      throw new Error('磁盘空间不足。');
    };
  },
}));
const { cancelQueuedAgentRun, handleAccountChange } = await import('./messageQueue');

test('the queues stop when the author leaves or another one comes', async () => {
  const signedIn = (id: string) => ({ status: 'signed-in', user: { id } }) as DesktopAuthState;
  const changes: [DesktopAuthState, pauses: boolean][] = [
    [{ status: 'signing-in' }, true],
    [signedIn('a'), false],
    [signedIn('b'), true],
    [{ status: 'signed-out' }, true],
    [signedIn('b'), false],
  ];
  for (const [state, pauses] of changes) {
    pauseAll.mockClear();
    await handleAccountChange(state);
    expect(pauseAll).toHaveBeenCalledTimes(pauses ? 1 : 0);
  }
});

test('a run that was stopped on a full disk counts as stopped, and a message that waits does not', async () => {
  registerRun({ runId: 'at-work', projectId: 'p' });
  expect(await cancelQueuedAgentRun('at-work')).toEqual({ cancelled: true, runId: 'at-work' });
  await expect(cancelQueuedAgentRun('waiting')).rejects.toThrow('磁盘空间不足');
});
