import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { reachFolder, unlessSilent } from './reachFolder';

const scouts = vi.hoisted(() => ({ wake: () => {}, isSilent: true, started: 0 }));

/** A scout for whom the disk of every folder named “哑” is silent until it is woken. */
vi.mock('node:child_process', async (original) => ({
  ...(await original<object>()),
  fork: () => {
    scouts.started++;
    const scout: EventEmitter = Object.assign(new EventEmitter(), {
      connected: true,
      ref() {},
      unref() {},
      disconnect() {},
      send(folder: string) {
        const answer = () => scout.emit('message', { path: folder });
        if (folder === '哑' && scouts.isSilent) scouts.wake = answer;
        else queueMicrotask(answer);
        return true;
      },
    });
    queueMicrotask(() => scout.emit('message', 'ready'));
    return scout;
  },
}));

test('a silent disk is given up and asked no second time, and the others answer at once', async () => {
  const work = vi.fn(async () => {});
  const waiting = expect(reachFolder('哑')).rejects.toThrow('没有回应');
  expect(await reachFolder('好')).toBe('好');
  await waiting;
  await expect(unlessSilent('哑', work)).rejects.toThrow('没有回应');
  expect(work).not.toHaveBeenCalled();
  expect(await reachFolder('好')).toBe('好');
  expect(scouts.started).toBe(2);

  scouts.isSilent = false;
  scouts.wake();
  await expect.poll(() => reachFolder('哑').catch(() => '')).toBe('哑');
});
