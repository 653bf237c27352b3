import { expect, test } from 'vitest';
import { findOwner, type Kinship } from './folderOwner';

const kin = (work: string, rest: Partial<Kinship<string>>): Kinship<string> => ({
  work,
  hasItsName: false,
  own: 'there',
  ...rest,
});

test.each<[string, Kinship<string>[], string | undefined, string[]]>([
  ['a moved folder', [kin('甲', { mark: 'last', own: 'gone' })], '甲', []],
  ['the folder by another way', [kin('甲', { mark: 'last', own: 'chosen' })], '甲', []],
  ['the old folder, a backup in its place', [kin('甲', { mark: 'last' })], undefined, ['甲']],
  ['the folder before the last', [kin('甲', { mark: 'former', own: 'gone' })], undefined, ['甲']],
  [
    'one that lies on another disk now',
    [kin('甲', { hasItsName: true, own: 'gone' }), kin('乙', { hasItsName: true, own: 'gone' })],
    undefined,
    ['甲', '乙'],
  ],
  ['a namesake of one that is there', [kin('甲', { hasItsName: true })], undefined, []],
  [
    'one whose mark tells more than a name',
    [kin('甲', { hasItsName: true, own: 'gone' }), kin('乙', { mark: 'last' })],
    undefined,
    ['乙'],
  ],
  [
    'one that was moved, though another work knew it before',
    [kin('甲', { mark: 'former' }), kin('乙', { mark: 'last', own: 'gone' })],
    '乙',
    [],
  ],
])('%s', (_what, works, owner, perhaps) => {
  const found = findOwner(works);
  expect(found.owner?.work).toBe(owner);
  expect(found.perhaps.map(({ work }) => work)).toEqual(perhaps);
});
