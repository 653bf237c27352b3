import { expect, test } from 'vitest';
import type { ProjectFileChange } from '../../shared/records/file';
import { undoQuestion } from './undoQuestion';

const change = (
  path: string,
  action: ProjectFileChange['action'] = 'modify',
  hasOtherWriter?: true,
): ProjectFileChange => ({
  id: path,
  path,
  action,
  status: 'applied',
  ...(hasOtherWriter && { hasOtherWriter }),
});
const besideCommand = (one: ProjectFileChange) => ({ ...one, isBesideCommand: true as const });
const mixed = { ...besideCommand(change('mixed.md')), isPartlyUnseen: true as const };
const made = (...paths: string[]) => paths.map((path) => change(path, 'create'));

test.each([
  ['changed documents', [change('a.md')], {}, ['对 1 个文件']],
  [
    'documents that go away',
    [...made('a.md', 'b.md'), change('c.md')],
    {},
    ['对 3 个文件', '若之后没有改动，将删除 a.md、b.md，'],
  ],
  ['many of them', made('1', '2', '3', '4', '5'), {}, ['5 个', '将删除 1、2、3 和另外 2 个文件，']],
  [
    'one that the author deleted, and the agent made anew',
    [change('a.md'), ...made('a.md')],
    {},
    ['对 1 个文件', '将删除 a.md，'],
  ],
  [
    'one that another run wrote to, alone',
    [change('a.md', 'modify', true)],
    {},
    ['对 1 个文件', '另一个对话同时写过 a.md，'],
  ],
  [
    'the others beside it',
    [change('b.md')],
    { leftOut: [change('a.md', 'modify', true)] },
    ['对 1 个文件', '不包括 a.md：'],
  ],
  [
    'what changed while a command was at work',
    [...['1', '2', '3', '4'].map((path) => besideCommand(change(path))), mixed],
    {},
    ['对 5 个文件', '命令运行时改动了 mixed.md、1、2 和另外 2 个文件，'],
  ],
  ['what nobody can tell', [change('a.md')], { isUnattributed: true }, ['可能是另一个对话']],
])('before an undo of %s', (_what, changes, facts, expected) => {
  const lines = undoQuestion(changes, facts).split('\n');
  expect(lines).toEqual(expected.map((part) => expect.stringContaining(part)));
});
