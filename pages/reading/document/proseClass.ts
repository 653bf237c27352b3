import { classifyProjectFile } from '../../../shared/wordCounts';
import { classes } from '../../kit/classes';

/** How a document is set: a chapter like a page of a book, all else with gaps between paragraphs. */
export const proseClass = (path: string, text: string): string =>
  classes(
    'prose',
    classifyProjectFile(path) === 'manuscript' && 'prose-chapter',
    /^　/m.test(text) && 'has-own-indent',
  );
