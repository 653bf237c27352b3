import { beforeEach, expect, test, vi } from 'vitest';

class Field extends EventTarget {
  isConnected = true;
  closest = (selector: string) => (selector === '.composer' ? this : null);
}
vi.stubGlobal('Element', Field);
const page = Object.assign(new EventTarget(), { activeElement: null as EventTarget | null });
vi.stubGlobal('document', page);
vi.useFakeTimers();
const { atTypingPause } = await import('./quietMoment');

const field = new Field();
const say = (type: string, target: EventTarget = field) => {
  const event = new Event(type);
  Object.defineProperty(event, 'target', { value: target });
  page.dispatchEvent(event);
};
/** Whether something that came now has opened after so many seconds. */
const opensIn = (seconds: number, typing?: Parameters<typeof atTypingPause>[1]) => {
  const open = vi.fn();
  const giveUp = atTypingPause(open, typing);
  vi.advanceTimersByTime(seconds * 1000);
  giveUp();
  return open.mock.calls.length === 1;
};

beforeEach(() => {
  page.activeElement = field;
  vi.advanceTimersByTime(60_000);
});

test('opens at once, but under nobody’s hands', () => {
  expect(opensIn(0)).toBe(true);
  for (const type of ['keydown', 'beforeinput', 'compositionend']) {
    say(type);
    expect(opensIn(2)).toBe(false);
    expect(opensIn(2)).toBe(true);
  }
});

test('waits as long as a word is half typed, and its field still there to finish it', () => {
  say('compositionstart');
  say('beforeinput');
  expect(opensIn(60)).toBe(false);
  page.activeElement = null;
  expect(opensIn(1)).toBe(true);
});

test('only the typing counts that it would disturb', () => {
  say('keydown');
  expect(opensIn(0, { since: Date.now() })).toBe(true);
  expect(opensIn(0, { since: Date.now() - 1 })).toBe(false);
  expect(opensIn(0, { within: '.composer' })).toBe(false);
  expect(opensIn(0, { within: '.prose' })).toBe(true);
  field.isConnected = false;
  expect(opensIn(0, { within: '.composer' })).toBe(true);
});
