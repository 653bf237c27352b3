import { describe, expect, test } from 'vitest';
import { headersForFrame, leadsToProgram } from './frameAnswer';

const headers = (fields: Readonly<Record<string, string>>) =>
  Object.entries(fields).map(([name, value]) => ({ name, value }));
const policy = expect.objectContaining({ value: expect.stringContaining('frame-src http:') });

describe('a frame gets', () => {
  test.each([
    ['a page', { 'content-type': 'text/html' }],
    ['a drawing', { 'Content-Type': 'image/svg+xml' }],
    ['what has no type', {}],
    ['what has a type that means nothing', { 'Content-Type': 'unknown/unknown' }],
    ['a page that only has a name', { 'Content-Disposition': 'inline; filename=attachment' }],
  ])('%s with the policy', (_what, fields) => {
    expect(headersForFrame(headers(fields), false)).toEqual([...headers(fields), policy]);
  });

  test.each([
    ['a picture', { 'Content-Type': 'image/png' }],
    ['a document', { 'Content-Type': 'application/pdf' }],
    ['a download', { 'Content-Type': 'text/html', 'Content-Disposition': 'attachment; a=b' }],
  ])('%s as it came', (_what, fields) => {
    expect(headersForFrame(headers(fields), true)).toBeUndefined();
  });

  test('a refusal to be framed, unless it is the frame of a tab', () => {
    const refusal = {
      'X-Frame-Options': 'DENY',
      'Content-Security-Policy': "img-src 'self';frame-ancestors 'none'",
    };
    const open = headers({ 'Content-Security-Policy': "img-src 'self'" });
    expect(headersForFrame(headers(refusal), false)).toEqual([...headers(refusal), policy]);
    expect(headersForFrame(headers(refusal), true)).toEqual([...open, policy]);
  });
});

test.each([
  ['weixin://x', true],
  [' mailto:a@b.cn', true],
  ['https://b.cn/', false],
  ['//b.cn/', false],
  ['/next?to=weixin://x', false],
])('a redirect to “%s” leads to another program: %s', (Location, expected) => {
  expect(leadsToProgram(headers({ Location }), 'https://a.cn/')).toBe(expected);
});
