import { expect, test } from 'vitest';
import { editableText, inSourceForm } from './sourceForm';

test.each([
  ['一\n二', '一\n二三', '一\n二三'],
  ['\uFEFF一\r\n二\r\n', '一\n新\n二\n', '\uFEFF一\r\n新\r\n二\r\n'],
  ['一\n二\r\n三\n四\r\n', '一\n二\n三改\n四\n', '一\n二\r\n三改\r\n四\r\n'],
  ['一\r\n二', '一\n二\n', '一\r\n二\r\n'],
  ['一\r二\r', '一\n二\n三\n', '一\r二\r三\r'],
  ['一\r\n', '', ''],
])('%j, edited to %j, is saved as %j', (source, edited, saved) => {
  expect(inSourceForm(source, edited)).toBe(saved);
  expect(inSourceForm(source, editableText(source))).toBe(source);
});
