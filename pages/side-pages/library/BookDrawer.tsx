import { Dialog } from 'radix-ui';
import { platformLabel } from '../../../shared/platformLabel';
import type { RankBook } from '../../../shared/records/rankedBook';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { DrawerSheet } from '../../kit/DrawerSheet';
import { useReturnedFocus } from '../../kit/returnedFocus';
import { BookCover } from './BookCover';
import style from './library.module.css';
import { formatLibraryCount } from './rankedBooks';

const TAGS_SHOWN = 4;

/** What the site tells of one book, and the way from there into a conversation. */
export function BookDrawer({
  book,
  onClose,
  onQuote,
}: {
  readonly book: RankBook;
  readonly onClose: () => void;
  readonly onQuote: () => void;
}) {
  const { title, author, platform, category, serialStatus, wordCount, tags = [], summary } = book;
  const words = `${formatLibraryCount(wordCount)}字`;
  const facts = [category, serialStatus, words, ...tags.slice(0, TAGS_SHOWN)].filter(Boolean);
  const returnFocus = useReturnedFocus(true);
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Overlay className={classes('drawer-veil', style.veil)}>
          <DrawerSheet
            title={title}
            closeLabel="关闭详情"
            aria-label={`${title} 详情`}
            onCloseAutoFocus={returnFocus}
            footer={
              <footer className={style.foot}>
                <Button tone="primary" isWide onClick={onQuote}>
                  引用到草稿
                </Button>
              </footer>
            }
          >
            <div className={style.about}>
              <BookCover book={book} />
              <div>
                <p className="drawer-lead">{title}</p>
                <p className="muted">
                  {author || '佚名'} · {platformLabel(platform)}
                </p>
                <p className="wrap-tags">
                  {[...new Set(facts)].map((fact) => (
                    <span key={fact} className="tag">
                      {fact}
                    </span>
                  ))}
                </p>
              </div>
            </div>
            <p className={style.story}>{summary || '这本书暂无简介。'}</p>
          </DrawerSheet>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
