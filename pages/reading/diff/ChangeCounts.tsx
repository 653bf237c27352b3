import { classes } from '../../kit/classes';
import type { LineCounts } from './touchedFiles';

const sum = (counts: readonly LineCounts[], side: keyof LineCounts) =>
  counts.reduce((total, count) => total + count[side], 0);

/** "+9 −5": how many lines came and went, in one file or in several together. */
export function ChangeCounts({ files }: { readonly files: readonly LineCounts[] }) {
  const additions = sum(files, 'additions');
  const deletions = sum(files, 'deletions');
  return (
    <>
      <span className={classes('add', additions === 0 && 'is-zero')}>+{additions}</span>
      <span className={classes('del', deletions === 0 && 'is-zero')}>−{deletions}</span>
    </>
  );
}
