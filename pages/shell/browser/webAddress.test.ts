import { expect, test } from 'vitest';
import { normalizeWebUrl } from './webAddress';

test.each([
  ['  ', ''],
  ['example.com/路 径', 'https://example.com/%E8%B7%AF%20%E5%BE%84'],
  ['HTTP://Example.com', 'http://example.com/'],
  ['example.com:8080/a', 'https://example.com:8080/a'],
  ['localhost:3000', 'http://localhost:3000/'],
  ['127.0.0.1:80/x', 'http://127.0.0.1/x'],
  ['[::1]:3000', 'http://[::1]:3000/'],
  ['localhost.example.com', 'https://localhost.example.com/'],
  ['ftp://example.com', ''],
  ['mailto:a@example.com', ''],
  ['javascript:alert(1)', ''],
  ['file:///etc/passwd', ''],
  ['https://', ''],
])('%s', (text, address) => {
  expect(normalizeWebUrl(text)).toBe(address);
});
