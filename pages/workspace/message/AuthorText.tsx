import { Book, Package } from 'lucide-react';
import { type ClipboardEvent, memo, type ReactNode, use } from 'react';
import { fileKindOf } from '../../../shared/fileKinds';
import { splitLibraryMentions } from '../../../shared/libraryMentions';
import { findMentions, LIBRARY_MENTION_PREFIX, type Mention } from '../../../shared/mentions';
import { baseName } from '../../../shared/paths';
import type { RunReference } from '../../../shared/records/run';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';
import { FileLinksContext } from '../../reading/fileLinksContext';
import { useConversationStore } from '../../stores/conversationStore';
import { readComposerText, TOKEN_VALUE } from '../composer/composerDom';
import { skillOfDirective, skillTooltip } from '../composer/skills';

function FileToken({ path, onOpen }: { readonly path: string; readonly onOpen?: () => void }) {
  return (
    <button
      type="button"
      className={`token k-${fileKindOf(path)}`}
      title={path}
      {...{ [TOKEN_VALUE]: `@${path}` }}
      disabled={!onOpen}
      onClick={onOpen}
    >
      <FileKindIcon path={path} size={14} />
      <span className="cut">{baseName(path)}</span>
    </button>
  );
}

/** A word behind a slash is a token only where it names a skill. */
function SkillToken({ directive }: { readonly directive: string }) {
  const skill = useConversationStore(({ skills }) => skillOfDirective(skills, directive));
  if (!skill) return `/${directive}`;
  return (
    <span className="token" title={skillTooltip(skill)} {...{ [TOKEN_VALUE]: `/${directive}` }}>
      <Icon of={Package} size={14} />
      <span className="cut">{skill.name}</span>
    </span>
  );
}

/** The words between the files: books of the library as chips, everything else as typed. */
function Words({ text }: { readonly text: string }) {
  return splitLibraryMentions(text).map((part, index) =>
    part.kind === 'text' ? (
      part.text
    ) : (
      <span
        className="token"
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a sent message never change.
        key={index}
        {...{ [TOKEN_VALUE]: `@${LIBRARY_MENTION_PREFIX}${part.title}` }}
        title={part.url ? `已把这本书的骨架目录交给 agent：${part.url}` : '已引用图书馆这本书'}
      >
        <Icon of={Book} size={14} />
        <span className="cut">《{part.title}》</span>
      </span>
    ),
  );
}

/** What is copied from a message holds its tokens as they were written. */
export function copyWithTokens(event: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!range || !event.currentTarget.contains(range.commonAncestorContainer)) return;
  event.preventDefault();
  event.clipboardData.setData('text/plain', readComposerText(range.cloneContents()));
}

interface AuthorTextProps {
  readonly text: string;
  /** What went with the text. A file that it names may have moved since, and its name may hold blanks. */
  readonly references?: readonly RunReference[];
}

/** What the author wrote, word for word and line by line, with its tokens. */
export const AuthorText = memo(function AuthorText({ text, references = [] }: AuthorTextProps) {
  const links = use(FileLinksContext);
  const named = references.flatMap(({ kind, path }) => (kind === 'file' && path ? path : []));
  const paths = text.includes('@') ? [...named, ...(links?.aliases.byPath.keys() ?? [])] : [];
  const tokens = findMentions(text, paths).filter(({ kind }) => kind !== 'library');
  const pieces: ReactNode[] = [];
  let end = 0;
  const token = ({ kind, start, value }: Mention) =>
    kind === 'file' ? (
      <FileToken
        key={start}
        path={value}
        onOpen={links?.aliases.byPath.has(value) ? () => links.openFile(value) : undefined}
      />
    ) : (
      <SkillToken key={start} directive={value} />
    );
  for (const mention of tokens) {
    pieces.push(<Words key={`${end}-`} text={text.slice(end, mention.start)} />, token(mention));
    end = mention.end;
  }
  return (
    <>
      {pieces}
      <Words text={text.slice(end)} />
    </>
  );
});
