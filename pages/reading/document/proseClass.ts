import { classifyProjectFile } from '../../../shared/wordCounts';
import { classes } from '../../kit/classes';
import { latinClass } from '../latinClass';
import { rowClass } from '../rowClass';

const count = (text: string, line: RegExp) => text.match(line)?.length ?? 0;

/** One line that begins with a blank must not move all others. */
const hasOwnIndent = (text: string): boolean =>
  count(text, /^　/gm) > count(text, /^[^\s#>|*+-]/gm);

/** How a document is set: a chapter like a page of a book, all else with gaps between paragraphs. */
export const proseClass = (path: string, text: string): string =>
  classes(
    'prose',
    classifyProjectFile(path) === 'manuscript' && 'prose-chapter',
    hasOwnIndent(text) && 'has-own-indent',
    latinClass(text),
    rowClass(text),
  );
