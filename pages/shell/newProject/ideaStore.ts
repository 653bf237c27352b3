import { create } from 'zustand';
import { readEntry, writeEntry } from '../../stores/pageStorage';

const STORAGE_KEY = 'inkloom:new-project-idea';

/** The first words about a new work: no work keeps them yet, so they outlast the page until one does. */
export const useIdeaStore = create(() => ({
  text: readEntry(STORAGE_KEY) ?? '',
  /** What a work is being made for. */
  taken: '',
}));
useIdeaStore.subscribe(({ text, taken }) => writeEntry(STORAGE_KEY, taken + text));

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
