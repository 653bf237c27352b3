import { Dialog } from 'radix-ui';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { conversationKey } from '../../../shared/conversationKey';
import type { ListedProject } from '../../bridge/projectOperations';
import { keepOpenUnderToasts } from '../../kit/Dialog';
import { LongList } from '../../kit/LongList';
import { PathName } from '../../kit/PathName';
import { useReturnedFocus } from '../../kit/returnedFocus';
import { SearchField } from '../../kit/SearchField';
import { modifierKeyLabel } from '../../kit/shortcuts';
import { useConversationStore } from '../../stores/conversationStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { type SearchEntry, searchConversations } from './conversationSearch';
import style from './sidebar.module.css';

/** So many rows can be opened by their number. */
const NUMBERED_ROWS = 8;

type Entry = SearchEntry<ListedProject>;

const keyOfEntry = ({ project, conversation }: Entry) =>
  conversationKey(project.id, conversation.id);

/** Jumps to any conversation by its title or its work. */
export function ConversationSearchDialog() {
  const isOpen = useSettingsStore((settings) => settings.isConversationSearchOpen);
  const setOpen = useSettingsStore((settings) => settings.setConversationSearchOpen);
  const returnFocus = useReturnedFocus(isOpen);
  return (
    <Dialog.Root open={isOpen} onOpenChange={setOpen}>
      <Dialog.Portal>
        <Dialog.Overlay className="scrim">
          <Dialog.Content
            className={`dialog ${style.search}`}
            aria-describedby={undefined}
            onCloseAutoFocus={returnFocus}
            onInteractOutside={keepOpenUnderToasts}
          >
            <Dialog.Title className="sr">搜索对话</Dialog.Title>
            <SearchContent onClose={() => setOpen(false)} />
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function SearchContent({ onClose }: { readonly onClose: () => void }) {
  const projects = useConversationStore((store) => store.projects);
  const conversations = useConversationStore(({ projectConversations }) => projectConversations);
  const selectConversation = useConversationStore((store) => store.selectConversation);
  const [query, setQuery] = useState('');
  const [index, setIndex] = useState(0);
  const results = useRef<HTMLDivElement>(null);
  const { pinned, recent } = searchConversations(projects, conversations, query);
  const rows = [...pinned, ...recent];
  const active = Math.min(index, Math.max(0, rows.length - 1));

  const open = (entry: Entry | undefined) => {
    if (!entry) return;
    selectConversation(entry.project, entry.conversation.id, true);
    onClose();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys of an input method choose its words.
    if (event.nativeEvent.isComposing) return;
    const { key, metaKey, ctrlKey } = event;
    const number = Number(key);
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if ((metaKey || ctrlKey) && number >= 1 && number <= NUMBERED_ROWS) open(rows[number - 1]);
    else if (step) setIndex((active + step + rows.length) % Math.max(1, rows.length));
    else if (key === 'Enter') open(rows[active]);
    else return;
    event.preventDefault();
  };
  const section = (title: string, entries: readonly Entry[], first: number) =>
    entries.length > 0 && (
      <section aria-label={title}>
        <p className="menu-label">{title}</p>
        <LongList rows={entries} keyOf={keyOfEntry} kept={active - first}>
          {(entry, at) => (
            <SearchRow
              entry={entry}
              position={first + at}
              isActive={first + at === active}
              onPoint={() => setIndex(first + at)}
              onOpen={() => open(entry)}
            />
          )}
        </LongList>
      </section>
    );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and its list.
    <div onKeyDown={onKeyDown}>
      <SearchField
        label="搜索对话"
        className={style.searchField}
        value={query}
        onChange={(words) => {
          setQuery(words);
          setIndex(0);
          results.current?.scrollTo(0, 0);
        }}
      />
      <p className="sr" role="status">
        {rows[active]?.conversation.title ?? '没有找到相关对话'}
      </p>
      <div ref={results} className={style.results}>
        {section('置顶对话', pinned, 0)}
        {section('近期对话', recent, pinned.length)}
        {rows.length === 0 && <p className="empty">没有找到相关对话</p>}
      </div>
    </div>
  );
}

function SearchRow({
  entry: { conversation, project },
  position,
  isActive,
  onPoint,
  onOpen,
}: {
  readonly entry: Entry;
  readonly position: number;
  readonly isActive: boolean;
  readonly onPoint: () => void;
  readonly onOpen: () => void;
}) {
  const isCurrent = useWorkspaceStore(
    ({ selectedConversationId }) => selectedConversationId === conversation.id,
  );
  const row = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isActive]);
  return (
    <button
      ref={row}
      type="button"
      className="menu-item"
      data-highlighted={isActive ? '' : undefined}
      onPointerMove={() => !isActive && onPoint()}
      // Enter opens the row that is marked.
      onFocus={onPoint}
      onClick={onOpen}
    >
      <i className={style.ring} data-current={isCurrent} />
      <span className="cut grow">{conversation.title}</span>
      <PathName path={project.name} className={`faint ${style.place}`} />
      <span className={style.hint}>
        {position < NUMBERED_ROWS && <span className="kbd">{modifierKeyLabel(position + 1)}</span>}
      </span>
    </button>
  );
}
