import { type MouseEvent, memo, useMemo } from 'react';
import { classes } from '../../kit/classes';
import { latinClass } from '../latinClass';
import style from './SideBySideDiff.module.css';
import {
  type ComparedRow,
  type DiffTexts,
  isBlank,
  type SideBySideRow,
  sideBySideRows,
} from './sideBySide';

/** A row's own name in the list: lines count once on each side. */
const diffRowKey = (row: SideBySideRow, index: number): string =>
  row.kind === 'fold'
    ? `${index}-fold-${row.hiddenLines}`
    : `${index}-${row.kind}-${row.oldLine ?? ''}-${row.newLine ?? ''}`;

/** What the colours tell those who see them. */
const spoken = new Map([
  ['old', 'deletion'],
  ['new', 'insertion'],
]);

function Half({ line, content, mark }: { line?: number; content?: string; mark?: string }) {
  return (
    <>
      <i className={mark}>{line}</i>
      <span
        className={classes(mark, latinClass(content ?? ''))}
        role={spoken.get(mark ?? '')}
        title={content}
      >
        {content || ' '}
      </span>
    </>
  );
}

function Compared({ row }: { readonly row: ComparedRow }) {
  const { kind, oldContent, oldLine, newContent, newLine } = row;
  const isEqual = kind === 'equal';
  const mark = (side: 'old' | 'new', line?: number) =>
    isEqual ? undefined : line === undefined ? 'none' : side;
  return (
    <div
      className={classes(
        'diff-row',
        isEqual && 'is-equal',
        isBlank(oldContent) && isBlank(newContent) && 'is-blank',
      )}
    >
      <Half line={oldLine} content={oldContent} mark={mark('old', oldLine)} />
      <Half line={newLine} content={newContent} mark={mark('new', newLine)} />
    </div>
  );
}

/** Whoever selects goes on in the text in which they began: lines of both would make no text. */
function selectOneText({ target, currentTarget }: MouseEvent<HTMLElement>): void {
  const isNew = target instanceof Element && target.matches('.diff-row > :nth-child(n + 3)');
  currentTarget.dataset.selects = isNew ? 'new' : 'old';
}

/** The old text on the left, the new one on the right, with long unchanged stretches left out. */
export const SideBySideDiff = memo(function SideBySideDiff({
  diff,
  previousContent,
  nextContent,
  className,
  heightClass = style.limited,
}: DiffTexts & {
  readonly className?: string;
  /** How tall it may grow before it scrolls by itself. */
  readonly heightClass?: string;
}) {
  const rows = useMemo(
    () => sideBySideRows({ diff, previousContent, nextContent }),
    [diff, previousContent, nextContent],
  );
  if (rows.length === 0) return <p className={`fine ${style.none}`}>diff 中没有可展示的文本行。</p>;
  const isWithout = (side: 'oldLine' | 'newLine') =>
    rows.every((row) => row.kind !== 'fold' && row[side] === undefined);
  const isOneSided = isWithout('oldLine') || isWithout('newLine');
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears in which text a selection begins.
    <div
      className={classes('diff', isOneSided && 'is-one-sided', className, heightClass)}
      onMouseDown={selectOneText}
    >
      {rows.map((row, index) => {
        const key = diffRowKey(row, index);
        if (row.kind !== 'fold') return <Compared key={key} row={row} />;
        const words = `${row.hiddenLines} unmodified lines`;
        return (
          <div key={key} className="diff-row is-fold">
            <i />
            <span>{words}</span>
            <i />
            <span>{words}</span>
          </div>
        );
      })}
    </div>
  );
});
