import { classes } from '../../kit/classes';
import { countsOf, type LineCounts } from './touchedFiles';

/** "+9 −5": how many lines came and went, in one file or in several together. */
export function ChangeCounts({ files }: { readonly files: readonly LineCounts[] }) {
  const { additions, deletions } = countsOf(files);
  return (
    <>
      <span className={classes('add', additions === 0 && 'is-zero')}>+{additions}</span>
      <span className={classes('del', deletions === 0 && 'is-zero')}>−{deletions}</span>
    </>
  );
}
