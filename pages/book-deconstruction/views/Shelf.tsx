/*
 * Lists the reference books as a rail in which one can be selected, reordered, deleted or added.
 * Books, records and the shown book's id come from the store, and each action goes back through a
 * store function or a dialog, so the rail holds no list of its own. useOrdering ties the rows
 * together: given the ids in their present order, it hands each row its dragging props and key
 * handler. EmptyLibraryEntry offers creation and the sample without reading any state.
 */
import { Plus, Trash2 } from 'lucide-react';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { reorderBooks, selectBook } from '../state/bookActions';
import { openSample } from '../state/resultActions';
import { openDialog, useWorkbench } from '../state/workbench';
import style from './shelf.module.css';
import { useOrdering } from './useOrdering';

/** The reference books, in the author's order. */
export function Shelf() {
  const books = useWorkbench((state) => state.books);
  const records = useWorkbench((state) => state.records);
  const shownId = useWorkbench(({ draft }) => draft.bookId);
  // The ids must be passed in the order drawn, since a move is worked out against them;
  // reorderBooks is what the hook gets for applying the new order.
  const orderingOf = useOrdering(
    books.map(({ id }) => id),
    reorderBooks,
  );
  return (
    <nav className="rail" aria-label="参考书">
      <div className="rail-head">
        <h2>参考书 · {books.length}</h2>
        {books.length > 1 && <span title="键盘：Alt+↑ 与 Alt+↓">拖动排序</span>}
      </div>
      <div className="rail-rows">
        {books.map((book) => {
          const { id, title, assets, agentArbitrationRequired } = book;
          // The dragging props go on the whole row, but the key handler goes on the inner button,
          // because that is what holds the keyboard focus.
          const { isDragged, dragging, onKeyDown } = orderingOf(id);
          // Counts all records of the book, whatever became of them, so an unfinished one with a
          // record is included.
          const runs = records.filter(({ bookId }) => bookId === id).length;
          // The Tab key stops at the shown book alone.
          const tabIndex = id === shownId ? 0 : -1;
          // The row is a div with two sibling buttons, as a button may not contain another. Both
          // take the same tabIndex, so the delete button enters and leaves the Tab order along
          // with its row. The shown book is marked by aria-current.
          return (
            <div
              key={id}
              className={classes('rail-row', style.row, isDragged && style.isDragged)}
              aria-current={id === shownId ? 'page' : undefined}
              {...dragging}
            >
              <button
                type="button"
                tabIndex={tabIndex}
                onClick={() => selectBook(book)}
                onKeyDown={onKeyDown}
              >
                <i className={style.bound} />
                <span className="grow">
                  <b title={title}>{title}</b>
                  <small>
                    {assets.length} 个 TXT · {runs} 次拆解
                  </small>
                  {agentArbitrationRequired && <span className="tag tag-warning">分章待确认</span>}
                </span>
              </button>
              <IconButton
                icon={Trash2}
                isSmall
                tabIndex={tabIndex}
                title="删除这本参考书"
                aria-label={`删除参考书《${title}》`}
                onClick={() => openDialog({ kind: 'delete-book', book })}
              />
            </div>
          );
        })}
        <button
          type="button"
          className={classes('rail-row', style.new)}
          onClick={() => openDialog({ kind: 'create-book' })}
        >
          <i className={classes(style.bound, style.blank)}>
            <Icon of={Plus} size={14} />
          </i>
          创建新的参考书
        </button>
      </div>
    </nav>
  );
}

/**
 * Opens the same create-book dialog as the last row of the rail.
 */
export function EmptyLibraryEntry() {
  return (
    <div className={`stack ${style.first}`}>
      <button type="button" onClick={() => openDialog({ kind: 'create-book' })}>
        <i />
        <Icon of={Plus} />
        <span>创建拆书项目</span>
      </button>
      <button type="button" className="more" onClick={openSample}>
        查看样板
      </button>
    </div>
  );
}
