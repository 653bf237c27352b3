import { expect, test } from 'vitest';
import { request } from '../bridge/contract';
import { serve } from './channels';
import { desktop } from './desktop/port';

test('a page hears in Chinese that the disk refused, whatever it had asked for', async () => {
  const answers: ((call: object) => unknown)[] = [];
  Object.assign(desktop, {
    ipcMain: { handle: (_channel: string, answer: () => unknown) => answers.push(answer) },
  });
  serve(
    { remember: request<() => void>('books:remember') },
    {
      remember: () => {
        throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
      },
    },
  );
  await expect(answers[0]?.({})).rejects.toThrow('磁盘空间不足。');
});
