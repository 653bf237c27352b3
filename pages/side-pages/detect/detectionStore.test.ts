import { expect, test, vi } from 'vitest';
import { bridge } from '../../bridge/bridge';
import { useAuthStore } from '../../stores/authStore';
import { detect, useDetectionStore } from './detectionStore';

const signIn = (id: string) =>
  useAuthStore.setState({ state: { status: 'signed-in', user: { id } } as never });

test('what was paid for outlasts a slip of the hand, and only the next author finds nothing', async () => {
  signIn('a');
  let answer = (_result: object) => {};
  vi.spyOn(bridge, 'runDetect').mockImplementation(
    () =>
      new Promise((settle) => {
        answer = settle as never;
      }),
  );
  useDetectionStore.setState({ text: '雾散了。' });
  const detecting = detect('雾散了。');
  useDetectionStore.setState({ text: ' ' });
  const result = { segments: [] };
  answer(result);
  await detecting;
  expect(useDetectionStore.getState()).toMatchObject({
    results: { '雾散了。': result },
    running: [],
  });

  const late = detect('灯灭了。');
  signIn('b');
  answer(result);
  await late;
  expect(useDetectionStore.getState()).toMatchObject({ text: '', results: {}, running: [] });
});
