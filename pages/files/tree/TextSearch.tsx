import { TextSearch as SearchIcon } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { MAX_EDITABLE_BYTES } from '../../../shared/documentLimit';
import { isEditableTextPath } from '../../../shared/fileKinds';
import { isCloudId } from '../../../shared/isCloudId';
import { baseName } from '../../../shared/paths';
import { MAX_SEARCH_HITS, type ProjectSearchHit } from '../../../shared/records/file';
import { classes } from '../../kit/classes';
import { Icon, Spinner } from '../../kit/Icon';
import { PathName } from '../../kit/PathName';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import type { FoundLine } from '../foundLine';
import { hitExcerpt } from './hitExcerpt';
import { openEntry } from './openEntry';
import style from './TextSearch.module.css';

/** The search in the texts of a work on this machine, for the words of the filter. */
export function useTextSearch(projectId: string, filter: string) {
  const [isSearching, setIsSearching] = useState(false);
  const isOffered = filter.trim() !== '' && !isCloudId(projectId);
  const search = () => {
    if (!isOffered) return;
    setIsSearching(true);
    useConversationStore
      .getState()
      .search()
      .catch((error) => toast.error(errorText(error, '无法查找')))
      .finally(() => setIsSearching(false));
  };
  return { isOffered, isSearching, search };
}

/** Offers to look for the words in the texts, and then shows where they stand. */
export function TextSearch({
  isSearching,
  onSearch,
  onFound,
}: {
  readonly isSearching: boolean;
  readonly onSearch: () => void;
  readonly onFound: (line: FoundLine) => void;
}) {
  const hits = useWorkspaceStore(({ searchResults }) => searchResults);
  const words = useWorkspaceStore(({ searchQuery }) => searchQuery.trim());
  if (hits) return <Hits hits={hits} words={words} onFound={onFound} />;
  return (
    <button
      type="button"
      tabIndex={-1}
      className={classes('tree-row', style.offer)}
      aria-busy={isSearching}
      onClick={onSearch}
    >
      {isSearching ? <Spinner size={15} /> : <Icon of={SearchIcon} size={15} />}
      <span className="cut">在内容中查找「{words}」</span>
    </button>
  );
}

function Hits({
  hits,
  words,
  onFound,
}: {
  readonly hits: readonly ProjectSearchHit[];
  readonly words: string;
  readonly onFound: (line: FoundLine) => void;
}) {
  const files = useConversationStore(({ referenceFiles }) => referenceFiles);
  const passedOver = files.filter(
    ({ path, size = 0 }) => size > MAX_EDITABLE_BYTES && isEditableTextPath(path),
  );
  const open = async ({ path, line }: ProjectSearchHit) => {
    await openEntry({ kind: 'file', name: baseName(path), path });
    const { selectedFile, draftFileContent: source } = useWorkspaceStore.getState();
    // It may be gone by now, or the author have turned to another one.
    if (selectedFile?.path === path) onFound({ path, line, words, source });
  };
  const title = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => {
    // Names may fill the tree above.
    title.current?.scrollIntoView({ block: 'start' });
    // The row that was asked is gone, and the focus with it.
    if (document.activeElement !== document.body) return;
    const tree = title.current?.closest('.tree');
    tree?.querySelector<HTMLElement>(hits.length > 0 ? '[data-hit]' : 'input')?.focus();
  }, [hits]);
  return (
    <>
      <p ref={title} className="menu-label" role="status">
        {hits.length > 0 ? `内容中找到 ${hits.length} 处` : '内容中没有找到这些字'}
        {hits.length === MAX_SEARCH_HITS && '，可能还有更多'}
        {passedOver.length > 0 && `；${passedOver.length} 个文件超过 1 MB，没有查找`}
      </p>
      {hits.map((hit) => {
        const excerpt = hitExcerpt(hit.preview, words);
        return (
          <button
            key={`${hit.path}:${hit.line}`}
            type="button"
            tabIndex={-1}
            data-hit=""
            className={classes('tree-row', style.hit)}
            title={`${hit.path}\n${hit.preview}`}
            onClick={() => open(hit)}
          >
            <PathName path={hit.path} />
            <span className="cut">
              {excerpt.before}
              <mark>{excerpt.words}</mark>
              {excerpt.after}
            </span>
          </button>
        );
      })}
    </>
  );
}
