import type { RankBook } from '../../../shared/records/rankedBook';
import { classes } from '../../kit/classes';
import style from './library.module.css';

/** The book's own cover, or a thread-bound one with its title. */
export function BookCover({ book: { title, coverUrl } }: { readonly book: RankBook }) {
  return (
    <span className={classes('cover', style.cover, !coverUrl && `cover-bound ${style.bound}`)}>
      {coverUrl ? (
        <img src={coverUrl} alt={`${title} 封面`} loading="lazy" />
      ) : (
        <span aria-hidden="true">{title}</span>
      )}
    </span>
  );
}
