import { expect, test } from 'vitest';
import { errorText } from './errorText';

test('a refusal comes without the marks of its way, and in Chinese where authors meet it', () => {
  const sent = (text: string) =>
    new Error(`Error invoking remote method 'files:read': Error: ${text}`);
  expect(errorText(sent('磁盘空间不足。'))).toBe('磁盘空间不足。');
  expect(errorText(sent('File is too large to open in the editor: 全书: 上.txt'))).toMatch(
    /^文件超过 1 MB.*：全书: 上\.txt$/,
  );
  expect(errorText('File is not text')).toBe('文件已被改成别的编码或格式，已跳过。');
  expect(errorText('', '无法打开')).toBe('无法打开');
});
