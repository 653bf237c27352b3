import { useEffect, useState } from 'react';
import { grouped } from '../../../shared/numbers';
import { platformLabel } from '../../../shared/platformLabel';
import type { RankBook, RankFacets } from '../../../shared/records/rankedBook';
import { Button } from '../../kit/Button';
import { Spinner } from '../../kit/Icon';
import { PageTitle } from '../../kit/PageTitle';
import { WorkspacePageLayout } from '../../shell/WorkspacePageLayout';
import { errorText } from '../../stores/errorText';
import { useReading } from '../../stores/useReading';
import { BookCover } from './BookCover';
import { BookDrawer } from './BookDrawer';
import { BookFilterRows } from './BookFilterRows';
import style from './library.module.css';
import { quoteBook } from './quoteBook';
import { type BookFilters, formatLibraryCount, readBooks, readFacets } from './rankedBooks';

interface Choice {
  readonly filters: BookFilters;
  readonly page: number;
}

function BookCard({ book, onOpen }: { readonly book: RankBook; readonly onOpen: () => void }) {
  const { title, author, category, platform, rankNo, wordCount, readerCount } = book;
  return (
    <button type="button" className={style.book} onClick={onOpen}>
      <BookCover book={book} />
      <span className={style.text}>
        <small>
          {rankNo !== undefined && <span className="num">No.{rankNo}</span>}
          {category}
          <span>{platformLabel(platform)}</span>
        </small>
        <b className="cut">{title}</b>
        <span className="cut">{author || '佚名'}</span>
        <small className="num">
          {formatLibraryCount(wordCount)}字 · {formatLibraryCount(readerCount)}阅读
        </small>
      </span>
    </button>
  );
}

/** A shelf of the books that sell, for the agent to learn from. */
export function AiImitationPage() {
  const [facets, setFacets] = useState<RankFacets>();
  const [choice, setChoice] = useState<Choice>({ filters: {}, page: 1 });
  const [open, setOpen] = useState<RankBook>();
  const { filters, page } = choice;
  // Every new choice asks anew, also one that equals the last.
  const { value: books, phase, reason } = useReading(() => readBooks(filters, page), choice);
  const isLoading = phase === 'loading';
  const hasFailed = phase === 'error';
  // The pager keeps its place while the next page comes.
  const [size, setSize] = useState({ total: 0, perPage: 1 });
  if (books && (books.total !== size.total || books.perPage !== size.perPage)) setSize(books);
  const pages = Math.max(1, Math.ceil(size.total / size.perPage));
  const turnTo = (next: number) => setChoice({ filters, page: Math.max(1, next) });
  const stock = facets?.categories.reduce((total, { count }) => total + count, 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: as long as they are missing, they are asked for with each choice of books.
  useEffect(() => {
    if (!facets) readFacets().then(setFacets, () => {});
  }, [choice]);

  return (
    <WorkspacePageLayout title="AI图书馆">
      <div className="page">
        <div className="page-column">
          <PageTitle
            title="AI图书馆"
            telling="点击任意一本书，Agent 将参考其中的精华，进行学习与立项参考。"
          >
            <p className={`fine ${style.stock}`}>
              <b className="num">{stock ? grouped(stock) : '—'}</b>本在库
            </p>
          </PageTitle>
          <BookFilterRows
            facets={facets}
            filters={filters}
            onChange={(change) => setChoice({ filters: { ...filters, ...change }, page: 1 })}
          />
          {hasFailed && (
            <div className="empty page-empty" role="alert">
              <p className="is-danger">{errorText(reason, '读取书架失败')}</p>
              <Button onClick={() => setChoice({ ...choice })}>重试</Button>
            </div>
          )}
          {isLoading && (
            <p className="empty page-empty" role="status">
              <Spinner />
              正在读取书架…
            </p>
          )}
          {books?.items.length === 0 && (
            <div className="empty page-empty">
              <p>
                <b>这一组筛选下还没有书</b>
                换一个赛道或放开平台看看。
              </p>
            </div>
          )}
          {books && books.items.length > 0 && (
            <ul className={style.books}>
              {books.items.map((book) => (
                <li key={book.id}>
                  <BookCard book={book} onOpen={() => setOpen(book)} />
                </li>
              ))}
            </ul>
          )}
          {!hasFailed && size.total > size.perPage && (
            <nav className={style.pager} aria-label="翻页">
              <Button isSmall disabled={page <= 1 || isLoading} onClick={() => turnTo(page - 1)}>
                上一页
              </Button>
              <span className="num">
                第 {page} / {pages} 页 · 共 {size.total} 本
              </span>
              <Button
                isSmall
                disabled={page >= pages || isLoading}
                onClick={() => turnTo(page + 1)}
              >
                下一页
              </Button>
            </nav>
          )}
        </div>
      </div>
      {open && (
        <BookDrawer
          book={open}
          onClose={() => setOpen(undefined)}
          onQuote={() => {
            setOpen(undefined);
            quoteBook(open);
          }}
        />
      )}
    </WorkspacePageLayout>
  );
}
