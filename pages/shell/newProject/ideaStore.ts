import { create } from 'zustand';
import { bridge } from '../../bridge/bridge';
import { readEntry, writeEntry } from '../../stores/pageStorage';

const STORAGE_KEY = 'inkloom:new-project-idea';
/** The host keeps these words like those for a work in the cloud, which has no records here either. */
const PLACE = 'cloud:new:work';
const KEEP_AFTER_MS = 1000;

/** The first words about a new work: no work keeps them yet, so they outlast the page until one does. */
export const useIdeaStore = create(() => ({
  text: readEntry(STORAGE_KEY) ?? '',
  /** What a work is being made for. */
  taken: '',
}));

let isKeeping = false;

/** Page storage reaches the disk up to a minute later: a crash would take what was typed until then. */
function keepSoon(): void {
  if (isKeeping) return;
  isKeeping = true;
  setTimeout(() => {
    isKeeping = false;
    const { text, taken } = useIdeaStore.getState();
    const idea = { kind: 'composer', name: 'idea', text: taken + text } as const;
    void (
      idea.text ? bridge.keepDraft(PLACE, idea) : bridge.forgetDraft(PLACE, idea.kind, idea.name)
    )
      // It stands in page storage all the same.
      .catch(() => {});
  }, KEEP_AFTER_MS);
}

useIdeaStore.subscribe(({ text, taken }) => {
  writeEntry(STORAGE_KEY, taken + text);
  keepSoon();
});

void bridge.readDrafts(PLACE, 'composer').then(
  ([kept]) => {
    const { text, taken } = useIdeaStore.getState();
    // After a crash the page storage is the older one of the two, else the newer.
    if (kept && !taken && kept.text.length > text.length) writeIdea(kept.text);
  },
  () => {},
);

export const writeIdea = (text: string): void => useIdeaStore.setState({ text });

/** Empties the field at once, so that what is typed next begins anew. */
export function takeIdea(): string {
  const { text } = useIdeaStore.getState();
  useIdeaStore.setState({ text: '', taken: text });
  return text;
}

/** No work came of it: the words stand before what was typed since. */
export const giveBackIdea = (): void =>
  useIdeaStore.setState(({ text, taken }) => ({ text: taken + text, taken: '' }));

/** The work is there, and has the words from now on. Answers what was typed since. */
export function leaveIdea(): string {
  const { text } = useIdeaStore.getState();
  useIdeaStore.setState({ text: '', taken: '' });
  return text;
}
