import { CrepeBuilder } from '@milkdown/crepe/builder';
import {
  editorViewCtx,
  editorViewOptionsCtx,
  InitReady,
  parserCtx,
  remarkPluginsCtx,
  remarkStringifyOptionsCtx,
  schemaCtx,
  serializerCtx,
} from '@milkdown/kit/core';
import type { Ctx, MilkdownPlugin } from '@milkdown/kit/ctx';
import { listener } from '@milkdown/kit/plugin/listener';
import { uploadConfig } from '@milkdown/kit/plugin/upload';
import { remarkGFMPlugin } from '@milkdown/kit/preset/gfm';
import type { Node } from '@milkdown/kit/prose/model';
import { Plugin, Selection } from '@milkdown/kit/prose/state';
import { $prose, replaceAll } from '@milkdown/kit/utils';
import type { Root } from 'mdast';
import { typingPause } from '../../stores/documents/typing';
import { addFeatures, type EditorLook } from './features';
import { insertText } from './insertText';
import { keepSource, type MarkdownKit, type OpenedText, type Span } from './keepSource';
import { markdownSchema } from './markdownSchema';
import { soundHandlers } from './markdownWriting';
import { editableText, inSourceForm } from './sourceForm';

export interface RichEditor {
  /** Puts another text in the place of the whole document. The editor's own last text is no other. */
  readonly show: (text: string) => void;
  /** Reports at once what was typed since the last report; answers whether a word is half typed. */
  readonly report: () => boolean;
  readonly destroy: () => void;
}

export interface RichEditorOptions extends EditorLook {
  readonly text: string;
  /** Hears of the text a moment after the last keystroke, and every two seconds of steady typing. */
  readonly onChange: (text: string) => void;
}

/** Notes where each block stood in the text that was read last. */
function readSpans(note: (spans: readonly Span[]) => void): MilkdownPlugin {
  const plugin = () => (tree: Root) =>
    note(
      tree.children
        .filter(({ type }) => type !== 'definition')
        .map(({ position }) => ({
          from: position?.start.offset ?? 0,
          to: position?.end.offset ?? 0,
        })),
    );
  return (ctx) => async () => {
    await ctx.wait(InitReady);
    // Before all others: they replace blocks by some that have no place in the text.
    ctx.update(remarkPluginsCtx, (plugins) => [{ plugin, options: {} }, ...plugins]);
  };
}

interface Typing {
  /** The document without what an input method is still composing. */
  readonly onDocument: (doc: Node) => void;
  readonly onPause: () => void;
}

const watchTyping = ({ onDocument, onPause }: Typing) =>
  $prose(
    () =>
      new Plugin({
        view: (view) => {
          const { wait, stop } = typingPause(onPause);
          view.dom.addEventListener('compositionend', wait);
          return {
            update: ({ state, composing }, before) => {
              if (state.doc === before.doc) return;
              if (!composing) onDocument(state.doc);
              wait();
            },
            destroy: () => {
              stop();
              view.dom.removeEventListener('compositionend', wait);
            },
          };
        },
      }),
  );

function markdownKit(ctx: Ctx): MarkdownKit {
  const write = (blocks: readonly Node[]) =>
    ctx.get(serializerCtx)(ctx.get(schemaCtx).topNodeType.create(null, blocks)).replace(/\n$/, '');
  // A block never changes: an edit puts another in its place. Some are as long as a chapter.
  const written = new WeakMap<Node, string>();
  return {
    read: (text) => ctx.get(parserCtx)(text).children,
    write(blocks) {
      const [block, ...others] = blocks;
      if (!block || others.length > 0) return write(blocks);
      const text = written.get(block) ?? write(blocks);
      written.set(block, text);
      return text;
    },
  };
}

function configure(ctx: Ctx): void {
  ctx.set(remarkGFMPlugin.options.key, { singleTilde: false, tablePipeAlign: false });
  const style = { bullet: '-', rule: '-' } as const;
  ctx.update(remarkStringifyOptionsCtx, (options) => ({
    ...options,
    ...style,
    handlers: soundHandlers(options.handlers ?? {}),
  }));
  // A pasted picture has no file that a document could name.
  ctx.update(uploadConfig.key, (config) => ({ ...config, uploader: async () => [] }));
}

/** The blocks of a text with their places. */
function openedText(text: string, blocks: readonly Node[], spans: readonly Span[]): OpenedText {
  const end = spans.at(-1)?.to ?? text.length;
  // Behind a table or a picture the kit adds an empty paragraph to type in.
  const places = blocks.length === spans.length + 1 ? [...spans, { from: end, to: end }] : spans;
  return { text, blocks, spans: places };
}

/**
 * Opens a text in the rich editor. What it reports differs from that text only where the author
 * edited.
 */
export async function openRichEditor(
  host: HTMLElement,
  { text, onChange, ...look }: RichEditorOptions,
): Promise<RichEditor> {
  let spans: readonly Span[] = [];
  let opened: OpenedText | undefined;
  let source = text;
  let last = text;
  let settled: Node;

  const crepe = new CrepeBuilder({ root: host, defaultValue: editableText(text) });
  const { editor } = crepe;
  // The kit's own listener writes the whole document anew after each pause.
  await editor.remove(listener);
  addFeatures(crepe, look);
  editor
    .config(configure)
    .config((ctx) =>
      ctx.update(editorViewOptionsCtx, (options) => ({
        ...options,
        attributes: { class: look.className, spellcheck: 'false' },
        handleTextInput: insertText,
      })),
    )
    .use(markdownSchema.flat())
    .use(
      readSpans((read) => {
        spans = read;
      }),
    );
  if (!look.readOnly) {
    const onDocument = (doc: Node) => {
      settled = doc;
    };
    editor.use(watchTyping({ onDocument, onPause: report }));
  }
  crepe.setReadonly(look.readOnly);
  await crepe.create();

  const { ctx } = editor;
  const kit = markdownKit(ctx);
  const view = ctx.get(editorViewCtx);
  begin(text);

  function begin(next: string): void {
    // The kit numbers lists with the first change there is: let that be none of the author's.
    view.dispatch(view.state.tr);
    [source, last, settled] = [next, next, view.state.doc];
    opened = openedText(editableText(next), settled.children, spans);
  }

  function report(): boolean {
    if (!opened || look.readOnly) return false;
    if (!view.composing) settled = view.state.doc;
    const now = inSourceForm(source, keepSource(opened, settled.children, kit));
    if (now !== last) {
      last = now;
      onChange(now);
    }
    return view.composing;
  }

  return {
    report,
    show: (next) => {
      if (next === last) return;
      const { from } = view.state.selection;
      replaceAll(editableText(next), true)(ctx);
      // The caret stays about where it was: the new text is mostly the old one.
      const { doc, tr } = view.state;
      const place = doc.resolve(Math.min(from, doc.content.size));
      view.dispatch(tr.setSelection(Selection.near(place)));
      begin(next);
    },
    destroy: () => void editor.destroy(),
  };
}
