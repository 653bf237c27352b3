import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  beginRootRunWindow,
  endRootRunWindow,
  hasOverlappingRootRunWindow,
  noteStep,
} from '../../workspace/runWindows';
import { collectParentWrittenProjectPaths } from './changeAttribution';

const project = { folderPath: '/书/雾渡' };

const wrote = (toolName: string, input: unknown): RunEvent => ({
  type: 'model-trace',
  at: '',
  items: [{ id: '1', kind: 'tool-call', toolName, input: JSON.stringify(input) }],
});

test.each([
  [
    'a patch with full paths',
    'apply_patch',
    { changes: [{ path: '/书/雾渡/正文/A.md' }] },
    ['正文/a.md'],
  ],
  [
    'other separators',
    'write',
    { path: '.\\正文\\A.md', paths: [' x.md ', ''] },
    ['正文/a.md', 'x.md'],
  ],
  ['a file elsewhere', 'edit', { file: '/tmp/x.md' }, ['tmp/x.md']],
  ['a shell command', 'exec', { path: 'a.md' }, []],
])('a run names what it wrote: %s', (_what, tool, input, expected) => {
  expect([...collectParentWrittenProjectPaths([wrote(tool, input)], project)]).toEqual(expected);
});

test('a call that was refused has written nothing', () => {
  const item = { id: '1', kind: 'tool-call', toolName: 'write', input: '{"path":"a.md"}' } as const;
  const events = [{ type: 'model-trace', at: '', items: [{ ...item, isRefused: true }] }] as const;
  expect(collectParentWrittenProjectPaths(events, project).size).toBe(0);
});

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('runs overlap when they share a moment and a project', () => {
  beginRootRunWindow('p', 'first');
  vi.advanceTimersByTime(1000);
  endRootRunWindow('first');
  // The clock was wrong, and is set back.
  vi.setSystemTime(Date.now() - 60_000);
  beginRootRunWindow('p', 'second');
  beginRootRunWindow('other', 'third');
  expect(hasOverlappingRootRunWindow('p', 'second')).toBe(false);

  beginRootRunWindow('p', 'fourth');
  expect(hasOverlappingRootRunWindow('p', 'second')).toBe(true);
  endRootRunWindow('fourth');
  expect(hasOverlappingRootRunWindow('p', 'second')).toBe(false);

  beginRootRunWindow('p', 'never closed');
  vi.advanceTimersByTime(7 * 60 * 60 * 1000);
  beginRootRunWindow('p', 'fifth');
  expect(hasOverlappingRootRunWindow('p', 'fifth')).toBe(false);
});

test('a goal that is pursued all night knows who worked beside it, and they know of the goal', () => {
  const goOn = (hours: number) => {
    for (let hour = 0; hour < hours; hour++) {
      vi.advanceTimersByTime(60 * 60 * 1000);
      noteStep('goal', []);
    }
  };
  beginRootRunWindow('night', 'goal');
  goOn(1);
  beginRootRunWindow('night', 'evening');
  goOn(1);
  endRootRunWindow('evening');
  goOn(8);
  beginRootRunWindow('another work', 'morning');
  expect(hasOverlappingRootRunWindow('night', 'goal')).toBe(true);
  beginRootRunWindow('night', 'breakfast');
  expect(hasOverlappingRootRunWindow('night', 'breakfast')).toBe(true);
});
