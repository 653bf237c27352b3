import { Book, Package } from 'lucide-react';
import { type RefObject, useCallback, useRef } from 'react';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';

/** One path for each kind of file that has a picture of its own. */
const SAMPLES = {
  archive: '.zip',
  audio: '.mp3',
  code: '.ts',
  config: '.yaml',
  image: '.png',
  json: '.json',
  markdown: '.md',
  pdf: '.pdf',
  spreadsheet: '.csv',
  text: '.txt',
  video: '.mp4',
} as const;

/** The pictures of the tokens, from which the field, which React does not draw, takes its copies. */
export function TokenIcons({ root }: { readonly root: RefObject<HTMLSpanElement | null> }) {
  return (
    <span ref={root} hidden>
      {Object.entries(SAMPLES).map(([kind, extension]) => (
        <span data-icon={kind} key={kind}>
          <FileKindIcon path={`a${extension}`} size={14} />
        </span>
      ))}
      <span data-icon="folder">
        <FileKindIcon kind="directory" size={14} />
      </span>
      <span data-icon="library">
        <Icon of={Book} size={14} />
      </span>
      <span data-icon="skill">
        <Icon of={Package} size={14} />
      </span>
    </span>
  );
}

export function useTokenIcons() {
  const root = useRef<HTMLSpanElement>(null);
  const iconOf = useCallback((name: string) => {
    const icon = root.current?.querySelector(`[data-icon="${name}"] > svg`)?.cloneNode(true);
    if (icon instanceof Element) {
      icon.removeAttribute('role');
      icon.removeAttribute('aria-label');
      icon.setAttribute('aria-hidden', 'true');
    }
    return icon;
  }, []);
  return { root, iconOf };
}
