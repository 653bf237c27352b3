import {
  type ClipboardEvent,
  type MouseEvent,
  type RefObject,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
} from 'react';
import type { Components } from 'react-markdown';
import { stripFrontMatter } from '../../../lib/frontMatter';
import { withoutMarkdownEnding } from '../../../shared/fileKinds';
import { classes } from '../../kit/classes';
import { reportedExtension, track } from '../../stores/analytics';
import { FileLink } from '../FileLink';
import { resolveProjectFileLink } from '../fileLinks';
import { showLinkedPlace } from '../linkedPlace';
import { MarkdownText } from '../MarkdownText';
import { rowClass } from '../rowClass';
import { wideTables } from '../WideTable';
import { hideActionSigns, showActionSigns, withFirstSign } from './actionSigns';
import { DocumentImage } from './DocumentImage';
import style from './DocumentReader.module.css';
import {
  formatWanCount,
  markdownCharacterCount,
  markdownTitle,
  readingMinutes,
  scrollProgressPercent,
  stripFirstHeading,
} from './documentText';
import { formatDramaScript } from './dramaScript';
import { proseClass } from './proseClass';
import { readingPlugins } from './readingPlugins';
import { SCENE_START } from './sceneGaps';
import { readingSections } from './sections';
import { shownText } from './shownText';

const scriptPlugins = [...readingPlugins, hideActionSigns];

export interface DocumentReaderProps {
  readonly text: string;
  readonly path?: string;
  readonly className?: string;
  /** Opens a file of the work that the text links. */
  readonly onOpenFile: (path: string) => void;
}

function describe(text: string, path: string) {
  const body = formatDramaScript(text);
  const isScript = body !== stripFrontMatter(text);
  const count = markdownCharacterCount(text);
  const parts = withoutMarkdownEnding(path).split('/').filter(Boolean);
  return {
    title: markdownTitle(text),
    name: parts.at(-1) || '文档',
    place: parts.join(' / '),
    figures: `约 ${formatWanCount(count)} 字 · 阅读 ${readingMinutes(text)} 分钟`,
    sections: readingSections(stripFirstHeading(body)),
    setting: isScript ? classes('prose', rowClass(text)) : proseClass(path, text),
    plugins: isScript ? scriptPlugins : readingPlugins,
  };
}

type Reader = RefObject<HTMLElement | null>;

/** How far the author has scrolled, drawn without drawing the document anew. */
function useProgress(reader: Reader) {
  const bar = useRef<HTMLElement>(null);
  useEffect(() => {
    const scrolled = reader.current;
    if (!scrolled) return;
    let frame = 0;
    const draw = () => {
      frame = 0;
      const room = scrolled.scrollHeight - scrolled.clientHeight;
      const share = room > 0 ? Math.min(100, Math.max(0, (scrolled.scrollTop / room) * 100)) : 100;
      bar.current?.style.setProperty('--at', `${share}%`);
    };
    const onScroll = () => {
      frame ||= requestAnimationFrame(draw);
    };
    const resizing = new ResizeObserver(onScroll);
    resizing.observe(scrolled);
    if (scrolled.firstElementChild) resizing.observe(scrolled.firstElementChild);
    scrolled.addEventListener('scroll', onScroll, { passive: true });
    draw();
    return () => {
      cancelAnimationFrame(frame);
      resizing.disconnect();
      scrolled.removeEventListener('scroll', onScroll);
    };
  }, [reader]);
  return bar;
}

/** Tells, once a document is left, how much of it was read. */
function useReadingReport(reader: Reader, text: string, path: string) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another reading.
  useEffect(() => {
    const scrolled = reader.current;
    if (!scrolled) return;
    const shownAt = Date.now();
    let visiblePercent = 0;
    const look = () => {
      visiblePercent = Math.max(visiblePercent, scrollProgressPercent(scrolled));
    };
    look();
    scrolled.addEventListener('scroll', look, { passive: true });
    return () => {
      scrolled.removeEventListener('scroll', look);
      track('document_read', {
        fileExt: reportedExtension(path) || 'md',
        visiblePercent,
        durationMs: Date.now() - shownAt,
        source: 'document_view',
        resultKind: 'document',
      });
    };
  }, [reader, text, path]);
}

/** The page keeps the lines of a paragraph apart by its style, which stays behind. */
function breakLines(page: ParentNode): void {
  for (const paragraph of page.querySelectorAll('p')) {
    const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
    const found: Text[] = [];
    while (texts.nextNode()) found.push(texts.currentNode as Text);
    for (const text of found) {
      const [first = '', ...lines] = text.data.split('\n');
      text.replaceWith(first, ...lines.flatMap((line) => [document.createElement('br'), line]));
    }
  }
}

/**
 * Copies what is selected, with the signs of a script, and with the space between scenes as an empty
 * paragraph.
 */
function copyShown(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return;
  const page = document.createElement('div');
  const range = withFirstSign(selection.getRangeAt(0));
  const { commonAncestorContainer: around } = range;
  const paragraph = (around instanceof Element ? around : around.parentElement)?.closest('p');
  // Of a part of one paragraph only the words are copied.
  const place = paragraph ? page.appendChild(document.createElement('p')) : page;
  place.append(range.cloneContents());
  // Place and length are no part of the text, nor is the name of its file.
  for (const line of page.querySelectorAll('header p, [data-name]')) line.remove();
  showActionSigns(page);
  breakLines(page);
  for (const block of page.querySelectorAll(`.${SCENE_START}`)) {
    block.before(document.createElement('p'));
  }
  event.clipboardData.setData('text/plain', shownText(page));
  event.clipboardData.setData('text/html', page.innerHTML);
  event.preventDefault();
}

/** A document to read: its title, its length, and a body set like a page. */
export function DocumentReader({ text, path = '', className, onOpenFile }: DocumentReaderProps) {
  const reader = useRef<HTMLDivElement>(null);
  const bar = useProgress(reader);
  useReadingReport(reader, text, path);
  const { title, name, place, figures, sections, setting, plugins } = useMemo(
    () => describe(text, path),
    [text, path],
  );
  // The first section stands at once; the others follow while the author begins to read.
  const shown = useDeferredValue(sections, sections.slice(0, 1));

  const components = useMemo<Components>(() => {
    const open = (event: MouseEvent, href: string) => {
      if (href.startsWith('#')) showLinkedPlace(event.currentTarget.closest('article'), href);
      if (!/^https?:/i.test(href)) event.preventDefault();
    };
    return {
      ...wideTables,
      // A footnote leads back to its link by that link's id.
      a: ({ node: _, href = '', ...link }) => {
        const linked = resolveProjectFileLink(path, href);
        if (linked) return <FileLink {...link} path={linked} onOpen={onOpenFile} />;
        return (
          <a
            {...link}
            href={href}
            target="_blank"
            rel="noreferrer"
            onClick={(event) => open(event, href)}
          />
        );
      },
      img: ({ src, alt }) => (
        <DocumentImage reference={String(src ?? '')} alt={alt ?? ''} documentPath={path} />
      ),
    };
  }, [path, onOpenFile]);

  return (
    <div
      className={classes('file-scroll', style.reader, className)}
      ref={reader}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the page is turned by keys.
      tabIndex={0}
      onCopy={copyShown}
    >
      <div className={classes('progress', style.progress)}>
        <i ref={bar} />
      </div>
      <article className={classes(setting, style.body)}>
        <header className={style.head}>
          {place && <p>{place}</p>}
          <h1 data-name={title ? undefined : name}>{title || name}</h1>
          <p className="num">{figures}</p>
        </header>
        {shown.map((section, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: sections never change places.
          <section key={index}>
            <MarkdownText text={section} plugins={plugins} components={components} />
          </section>
        ))}
      </article>
    </div>
  );
}
