import { CrepeBuilder } from '@milkdown/crepe/builder';
import {
  editorViewCtx,
  editorViewOptionsCtx,
  pasteRulesCtx,
  remarkStringifyOptionsCtx,
} from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import { historyProviderConfig } from '@milkdown/kit/plugin/history';
import { listener } from '@milkdown/kit/plugin/listener';
import { uploadConfig } from '@milkdown/kit/plugin/upload';
import {
  emphasisStarInputRule,
  emphasisUnderscoreInputRule,
  headingKeymap,
  insertHrInputRule,
  strongInputRule,
  syncHeadingIdPlugin,
  syncListOrderPlugin,
} from '@milkdown/kit/preset/commonmark';
import { remarkGFMPlugin, strikethroughInputRule } from '@milkdown/kit/preset/gfm';
import { closeHistory, isHistoryTransaction, undoDepth } from '@milkdown/kit/prose/history';
import { DOMSerializer, type Node, type Slice } from '@milkdown/kit/prose/model';
import { Plugin } from '@milkdown/kit/prose/state';
import { fixTables } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { isNestedTooDeep } from '../../reading/deepNesting';
import { shownText } from '../../reading/document/shownText';
import { goesOnAs } from '../../stores/documents/saveDraft';
import { typingPause } from '../../stores/documents/typing';
import type { OpenFile } from '../../stores/rightPanelTabs';
import { toast } from '../../stores/toastStore';
import { dataStaysOnTop, writeBehindNewRule, writeBesideSelected } from './besideBlocks';
import { cellCaret, selectWordsOfCell } from './cellCaret';
import { pasteBack, rememberCut } from './cutText';
import { addFeatures, type EditorLook } from './editorMenus';
import { soundHeadings, takeHeadingSigns } from './headings';
import { keepSource } from './keepSource';
import { leadOnByTab } from './leadOnByTab';
import { withPastedParagraphs } from './lineBreaks';
import { tickBoxes } from './listSigns';
import { markdownKit, type Span } from './markdownKit';
import { markdownSchema } from './markdownSchema';
import { joinSpace, soundHandlers } from './markdownWriting';
import { isEmptyParagraph } from './meaning';
import { dropBlocks, pasteBlocks } from './movedBlocks';
import { beginText, type Opened, openedText, openedTexts } from './openedTexts';
import { pasteIntoTable } from './pastedCells';
import { pasteFromCodeEditor, readablePage } from './pastedPages';
import { pastePlainText, withPlainHeadings } from './pastedText';
import { keepAdded, replaceBlocks } from './replaceBlocks';
import { sceneStarts, withSceneSpace } from './sceneStarts';
import { drawnRule, inStepsOfShorthand, typedMarks } from './shorthand';
import { editableText, inSourceForm } from './sourceForm';
import { withoutSpace } from './space';
import { filledHeads } from './tableHeads';
import { beginUndoStep, insertText, pressKey, redoWithCapsLock } from './typing';

export interface RichEditor {
  /** Puts another text in the place of the whole document. The editor's own last text is no other. */
  readonly show: (text: string, file?: OpenFile) => void;
  /** Sets the page that is written on like one of its kind. */
  readonly dress: (className: string) => void;
  /** Reports at once what was typed since the last report; answers whether a word is half typed. */
  readonly report: () => boolean;
  /** A caret takes the next keys; what was selected waits, lest it go with the first of them. */
  readonly focus: () => void;
  readonly destroy: () => void;
}

/** The page around an editor. */
export interface EditorOwner {
  readonly content: string;
  /** The document that the text is of. */
  readonly file?: OpenFile;
  /**
   * Hears of the text a moment after the last keystroke, and every two seconds of steady typing; with the document that
   * it was typed into, for undo goes behind texts that have come from outside.
   */
  readonly onContentChange: (text: string, file?: OpenFile) => void;
}

/** The documents that it tells of are without what an input method is still composing. */
const watchTyping = (onDocument: (doc: Node) => void, onPause: () => void) =>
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

const attributesOf = (className: string) => ({
  class: className,
  spellcheck: 'false',
  'aria-label': '文档正文',
});

function configure(ctx: Ctx): void {
  ctx.set(remarkGFMPlugin.options.key, { singleTilde: false, tablePipeAlign: false });
  const style = { bullet: '-', rule: '-' } as const;
  ctx.update(remarkStringifyOptionsCtx, (options) => ({
    ...options,
    ...style,
    join: [joinSpace],
    handlers: soundHandlers(options.handlers ?? {}),
  }));
  // Delete before a heading would take its signs, one by one, and not its first letter.
  ctx.update(headingKeymap.key, (keys) => ({ ...keys, DowngradeHeading: { shortcuts: [] } }));
  // Each text that stood in the editor is found again by the steps before it: none may be forgotten.
  ctx.set(historyProviderConfig.key, { depth: Number.MAX_SAFE_INTEGER });
  ctx.update(pasteRulesCtx, (rules) => [
    ...rules,
    { run: withPlainHeadings },
    { run: withPastedParagraphs },
  ]);
  // What comes from outside has no file yet that a document could name.
  const uploader = async () => {
    toast.warning('文件要先拖进文件列表，图片再用「/」菜单的「图片」写上路径。');
    return [];
  };
  ctx.update(uploadConfig.key, (config) => ({ ...config, uploader }));
}

/** Keeps the line that is being written where it is in the window; answers how to do so once others have written above. */
function holdLine(view: EditorView): () => void {
  const scroller = view.dom.closest('.file-scroll');
  const heightOf = () => view.coordsAtPos(view.state.selection.head).top;
  const height = heightOf();
  const { top = 0, bottom = 0 } = scroller?.getBoundingClientRect() ?? {};
  const isSeen = view.hasFocus() && height > top && height < bottom;
  return () => void (isSeen && scroller?.scrollBy(0, heightOf() - height));
}

/** The parser would fail as well, but only after the window had stood still for ten seconds. */
function checkDepth(text: string): void {
  if (isNestedTooDeep(text)) throw new Error('The document is nested too deep for the editor.');
}

/**
 * Opens a text in the rich editor. What it reports differs from that text only where the author
 * edited.
 */
export async function openRichEditor(
  host: HTMLElement,
  owner: () => EditorOwner,
  look: EditorLook,
): Promise<RichEditor> {
  const { content: first, file } = owner();
  checkDepth(first);
  const kit = markdownKit();
  let last = first;
  /** The document that the last text was of. */
  let present = file;
  let settled: Node;
  /** What others have added while the author wrote. */
  const added = new Map<string, boolean>();
  let reported: { readonly opened: Opened; readonly doc: Node; readonly text: string } | undefined;

  const crepe = new CrepeBuilder({ root: host, defaultValue: editableText(first) });
  const { editor } = crepe;
  // The kit's own listener writes the whole document anew after each pause.
  await editor.remove([
    listener,
    insertHrInputRule,
    strikethroughInputRule,
    emphasisStarInputRule,
    emphasisUnderscoreInputRule,
    strongInputRule,
    // The page itself counts the items, and no link leads to a heading. With each key these would go through all.
    syncHeadingIdPlugin,
    syncListOrderPlugin,
  ]);
  addFeatures(crepe, look);
  editor
    .config(configure)
    .config((ctx) =>
      ctx.update(editorViewOptionsCtx, (options) => ({
        ...options,
        attributes: attributesOf(look.className),
        dispatchTransaction(this: EditorView, tr) {
          const steps = undoDepth(this.state);
          inStepsOfShorthand.call(this, tr);
          if (!isHistoryTransaction(tr) || added.size === 0) return;
          const isRedo = undoDepth(this.state) > steps;
          this.updateState(this.state.apply(keepAdded(tr, this.state.tr, added, isRedo)));
        },
        handleTextInput: insertText,
        handleKeyDown: pressKey(ctx),
        handleDOMEvents: { beforeinput: writeBesideSelected, compositionstart: beginUndoStep },
        transformPastedHTML: (html) => readablePage(html, present?.path),
        transformCopied: withSceneSpace,
        clipboardTextSerializer: ({ content }) => {
          // In the page itself, the pictures of a copied text would be fetched.
          const paper = { document: document.implementation.createHTMLDocument() };
          const { schema } = view.state;
          return shownText(DOMSerializer.fromSchema(schema).serializeFragment(content, paper));
        },
        handlePaste: paste,
        handleDrop: dropBlocks,
        handleTripleClick: selectWordsOfCell,
      })),
    )
    .use(markdownSchema.flat())
    .use(kit.plugin)
    .use(openedTexts)
    .use(cellCaret)
    .use(sceneStarts);
  if (!look.readOnly) {
    const onDocument = (doc: Node) => {
      settled = doc;
    };
    editor
      .use(filledHeads)
      .use(tickBoxes)
      .use(leadOnByTab)
      .use(redoWithCapsLock)
      .use(writeBehindNewRule)
      .use(dataStaysOnTop)
      .use(takeHeadingSigns)
      .use(soundHeadings)
      .use(drawnRule)
      .use(typedMarks)
      .use(rememberCut)
      .use(watchTyping(onDocument, report));
  }
  crepe.setReadonly(look.readOnly);
  await crepe.create();

  const view = editor.ctx.get(editorViewCtx);
  begin(first);
  // It may have changed while the editor was being made.
  show(owner().content, owner().file, false);

  /** The text that was read last is from now on what the blocks are compared with. */
  function begin(source: string, read?: readonly Node[], isJoined = false): void {
    // The kit completes tables and numbers lists with the first change there is: let that be none of
    // the author's.
    const completed = fixTables(view.state);
    if (completed) view.dispatch(completed.setMeta('addToHistory', false));
    beginUndoStep(view);
    [last, settled] = [source, view.state.doc];
    const { spans, definitions } = kit.places();
    const blocks = read ?? settled.children;
    // A tag in the text may be an empty paragraph. Behind a table the kit has added one to type in.
    const hasWords = (_: Span, i: number) => !isEmptyParagraph(blocks[i] as Node);
    const words = { spans: spans.filter(hasWords), definitions };
    const opened = {
      source,
      file: present,
      text: editableText(source),
      ...withoutSpace(settled.children),
      ...words,
    };
    view.dispatch(beginText(view.state.tr, opened, isJoined));
  }

  function show(next: string, nextFile: OpenFile | undefined, canBeUndone = true): void {
    if (next === last) {
      if (present && nextFile) goesOnAs(present, nextFile);
      return;
    }
    checkDepth(next);
    // The browser tells of a caret a moment after it has moved. Until then the new text would bring it back.
    document.dispatchEvent(new Event('selectionchange'));
    const blocks = kit.read(editableText(next));
    const { tr } = view.state;
    const lines = replaceBlocks(tr, blocks);
    const isJoined = nextFile?.isJoined === true;
    for (const line of isJoined ? lines : []) added.set(line, false);
    tr.setMeta('isJoined', isJoined).setMeta('addToHistory', canBeUndone && !isJoined);
    const hold = holdLine(view);
    view.dispatch(closeHistory(tr));
    hold();
    present = nextFile;
    begin(next, blocks, isJoined);
  }

  /** Kept until the next edit: an author who only thinks is asked for the text every second too. */
  function textOf(opened: Opened, doc: Node): string {
    if (reported?.opened !== opened || reported.doc !== doc) {
      const text = inSourceForm(opened.source, keepSource(opened, doc.children, kit));
      reported = { opened, doc, text };
    }
    return reported.text;
  }

  function report(): boolean {
    if (!view.composing) settled = view.state.doc;
    const opened = openedText(view.state);
    if (!opened || look.readOnly) return false;
    const now = textOf(opened, settled);
    if (now !== last) {
      last = now;
      present = opened.file;
      owner().onContentChange(now, present);
    }
    return view.composing;
  }

  function paste(_view: EditorView, event: ClipboardEvent, slice: Slice): boolean {
    const { clipboardData } = event;
    if (pasteBack(view, clipboardData) || pasteFromCodeEditor(view, clipboardData)) return true;
    if (pasteIntoTable(view, event, slice)) return true;
    if (!pastePlainText(view, clipboardData, kit)) return pasteBlocks(view, slice);
    report();
    // Later edits keep what was pasted as they keep what was opened.
    const { blocks } = withoutSpace(settled.children);
    if (kit.read(editableText(last)).length === blocks.length) begin(last, blocks);
    return true;
  }

  return {
    report,
    show: (next, nextFile) => show(next, nextFile),
    dress: (className) => view.setProps({ attributes: attributesOf(className) }),
    focus: () => void (view.state.selection.empty && view.focus()),
    destroy: () => void editor.destroy(),
  };
}
