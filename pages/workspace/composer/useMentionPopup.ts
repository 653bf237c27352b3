import {
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { useConversationStore } from '../../stores/conversationStore';
import type { ComposerFieldHandle } from './ComposerField';
import { isWrittenOn, type MentionTrigger } from './mentionTrigger';
import {
  type ComposerMenuItem,
  mentionItems,
  noMention,
  type ReferenceScope,
  referenceScopes,
  slashItems,
  trackLibraryChoice,
} from './popupItems';
import type { ComposerSkill } from './skills';
import { useLibrarySearch } from './useLibrarySearch';

interface PopupState extends Omit<MentionTrigger, 'end'> {
  readonly scope: ReferenceScope;
  readonly selectedIndex?: number;
}

const around = (index: number, count: number) => (index + count) % count;

/** The popup of the word before the caret: what it offers, and the keys that move in it. */
export function useMentionPopup({
  field,
  files,
  skills,
}: {
  readonly field: RefObject<ComposerFieldHandle | null>;
  readonly files: readonly ProjectFileEntry[];
  readonly skills: readonly ComposerSkill[] | undefined;
}) {
  const [state, setState] = useState<PopupState>();
  const refreshReferenceFiles = useConversationStore((store) => store.refreshReferenceFiles);
  /** Where the word begins for which the author wants no popup. */
  const dismissed = useRef<number>(undefined);
  const { kind, query = '', scope = 'all' } = state ?? {};
  // Other programs bring files as well, and tell nobody.
  useEffect(() => {
    if (kind === 'file') void refreshReferenceFiles().catch(() => {});
  }, [kind, refreshReferenceFiles]);
  const books = useLibrarySearch(kind === 'file' ? query : undefined);
  const found = useMemo(() => {
    if (kind === 'file') return mentionItems(files, books, query, scope);
    return kind === 'slash' ? slashItems(skills, query) : [];
  }, [kind, files, books, query, scope, skills]);
  const isNothingMeant =
    found.length === 0 &&
    scope === 'all' &&
    (state?.isWithinText || (kind === 'file' && isWrittenOn(query, files)));
  const items =
    found.length === 0 && kind === 'file' && !isNothingMeant ? [noMention(scope)] : found;
  // A mere "/" asks for nothing yet: Enter behind it must not begin a task of many hours.
  const first = kind === 'slash' && !query ? -1 : 0;
  const selectedIndex = Math.min(state?.selectedIndex ?? first, items.length - 1);

  const close = useCallback(() => setState(undefined), []);
  const change = (next: Partial<PopupState>) =>
    setState((current) => current && { ...current, ...next });
  const onTrigger = useCallback((trigger: MentionTrigger | undefined) => {
    if (trigger?.start !== dismissed.current) dismissed.current = undefined;
    const isDismissed = dismissed.current !== undefined;
    setState((current) => {
      if (!trigger || isDismissed) return undefined;
      const { end: _, ...word } = trigger;
      if (current?.kind !== word.kind) return { ...word, scope: 'all' };
      const isSame = current.query === word.query && current.start === word.start;
      return isSame ? current : { ...current, ...word };
    });
  }, []);

  const choose = (item: ComposerMenuItem) => {
    close();
    trackLibraryChoice(item);
    if (typeof item.choose !== 'function') {
      field.current?.insertAtTrigger(item.choose.insert);
      return;
    }
    // A command has done its duty; it is no part of the message.
    if (kind === 'slash') field.current?.insertAtTrigger('');
    item.choose();
  };
  const setScope = (next: ReferenceScope) => change({ scope: next, selectedIndex: 0 });
  const stepScope = (by: number) => {
    const at = referenceScopes.findIndex(({ value }) => value === scope);
    const next = referenceScopes[around(at + by, referenceScopes.length)];
    if (next) setScope(next.value);
  };

  /** True when the popup took the key. */
  const onPopupKey = ({ key, shiftKey }: KeyboardEvent): boolean => {
    if (!state || items.length === 0) return false;
    const selected = items[selectedIndex];
    switch (key) {
      case 'ArrowDown':
        change({ selectedIndex: around(selectedIndex + 1, items.length) });
        return true;
      case 'ArrowUp':
        change({ selectedIndex: around(Math.max(0, selectedIndex) - 1, items.length) });
        return true;
      case 'Tab':
        if (kind === 'file') stepScope(shiftKey ? -1 : 1);
        else if (selected) choose(selected);
        return true;
      case 'Enter':
        if (shiftKey) return false;
        if (selected) choose(selected);
        return true;
      case 'Escape':
        dismissed.current = state.start;
        close();
        field.current?.takeBackSign(state.start);
        return true;
      default:
        return false;
    }
  };

  const popup = state &&
    !isNothingMeant && {
      items,
      selectedIndex,
      scope: kind === 'file' ? scope : undefined,
      onScope: setScope,
      onPoint: (index: number) => change({ selectedIndex: index }),
      onChoose: choose,
    };
  return { popup, close, onTrigger, onPopupKey };
}
