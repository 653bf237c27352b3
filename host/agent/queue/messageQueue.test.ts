import { expect, test, vi } from 'vitest';
import type { DesktopAuthState } from '../../../shared/records/account';

const pauseAll = vi.hoisted(() => vi.fn());
vi.mock('./conversationQueue', () => ({
  ConversationQueue: class {
    pauseAll = pauseAll;
  },
}));
const { handleAccountChange } = await import('./messageQueue');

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
