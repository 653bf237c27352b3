import type { EditorView } from '@milkdown/kit/prose/view';
import { decoded } from '../../../shared/addresses';
import { isRecord, parseJson, rawTextOf } from '../../../shared/jsonValues';
import { fileAddressFrom } from '../../reading/fileLinks';
import { useWorkspaceStore } from '../../stores/workspaceStore';

/** Breaks around the text of a page, which say nothing. */
const OUTER_BREAKS =
  /^((?:\s|<(?!br\b|img\b)[^>]*>)*)(?:<br\b[^<>]*>\s*)+|(?:<br\b[^<>]*>\s*)+((?:<\/[^>]*>|<!--[^>]*>|\s)*)$/gi;

/**
 * Where the editor's own text ends with a line break, that was selected too. At the end of a paragraph a
 * page shows only the first of two.
 */
const withOwnBreaks = (html: string): string =>
  html.includes('data-pm-slice')
    ? html.replace(/<br data-is-inline[^>]*>(?=<\/(?:p|h\d)>)/g, '$&$&')
    : html.replace(OUTER_BREAKS, '$1$2');

/** A link or a picture of the work, as replies and documents show it. */
const SHOWN_FILE =
  /(?:title="打开 [^"]*" )?\b(href|src)="(?:quenda-file:|data:[^",]*;work=([^";]*);file=(?!%2F|\w%3A))([^";,]*)[^"]*"/g;

/** Word has paragraphs in the cells of its tables. Here a cell is one, with line breaks. */
function withLinesInCells(html: string): string {
  if (!/<table/i.test(html)) return html;
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const cell of page.querySelectorAll('td, th')) {
    cell.querySelectorAll('p, div, li').forEach((line, i) => {
      if (i > 0) line.before(page.createElement('br'));
      line.replaceWith(...line.childNodes);
    });
  }
  return page.body.innerHTML;
}

/**
 * A page as the document can hold it, which names files by the way from its own folder. A picture of another work
 * comes along whole.
 */
export function readablePage(html: string, documentPath = ''): string {
  const { selectedProjectId } = useWorkspaceStore.getState();
  return withLinesInCells(withOwnBreaks(html)).replace(SHOWN_FILE, (shown, name, work, path) =>
    work && decoded(work) !== selectedProjectId
      ? shown
      : `${name}="${fileAddressFrom(documentPath, path)}"`,
  );
}

/** What authors write in a code editor. All else is code. */
const PROSE = new Set(['plaintext', 'markdown', 'mdx', 'text', 'log', 'csv', 'fountain']);

const languageOf = (data: DataTransfer | null): string => {
  const about = parseJson(data?.getData('vscode-editor-data') ?? '');
  return isRecord(about) ? rawTextOf(about.mode) : '';
};

/** A code editor says what language its text is in; answers whether the text came from one. */
export function pasteFromCodeEditor(view: EditorView, data: DataTransfer | null): boolean {
  const language = languageOf(data);
  const text = data?.getData('text/plain') ?? '';
  const { schema, selection, tr } = view.state;
  if (!language || !text || selection.$from.parent.type.spec.code) return false;
  if (PROSE.has(language)) {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    return view.pasteText(text, new ClipboardEvent('paste', { clipboardData }));
  }
  const code = schema.text(text.replace(/\r\n?/g, '\n'));
  const block = schema.node('code_block', { language }, code);
  view.dispatch(tr.replaceSelectionWith(block).scrollIntoView());
  return true;
}
