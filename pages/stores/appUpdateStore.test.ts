import { expect, test, vi } from 'vitest';
import type { AppUpdateStatus } from '../../shared/records/shell';
import { simulatedUpdateStatus } from './simulatedUpdate';

const updater = vi.hoisted(() => ({
  getAppUpdateStatus: vi.fn(),
  checkAppUpdate: vi.fn(),
  downloadAppUpdate: vi.fn(),
  installAppUpdate: vi.fn(),
  onAppUpdateEvent: vi.fn((_receive: (status: AppUpdateStatus) => void) => () => {}),
}));
vi.mock('../bridge/bridge', () => ({ bridge: updater }));

test('a required update opens the dialog, and a failed call leaves nothing busy', async () => {
  const { useAppUpdateStore } = await import('./appUpdateStore');
  const store = useAppUpdateStore.getState;
  updater.getAppUpdateStatus.mockRejectedValue(new Error('no answer'));
  await store().initialize();
  updater.checkAppUpdate.mockRejectedValue(new Error('no answer'));
  await store().check();
  expect(store()).toMatchObject({ status: null, isDialogOpen: false });

  const push = updater.onAppUpdateEvent.mock.calls[0]?.[0];
  push?.(simulatedUpdateStatus('normal'));
  expect(store().isDialogOpen).toBe(false);
  push?.(simulatedUpdateStatus('required'));
  expect(store().isDialogOpen).toBe(true);
  push?.(simulatedUpdateStatus('normal'));
  expect(store().isDialogOpen).toBe(true);

  updater.installAppUpdate.mockRejectedValue(
    new Error("Error invoking remote method 'app:installUpdate': Error: 更新尚未下载完成。"),
  );
  await store().install();
  expect(store().status).toMatchObject({ downloading: false, error: '更新尚未下载完成。' });
});
