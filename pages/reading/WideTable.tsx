import type { ComponentProps, ReactNode } from 'react';
import type { Components, ExtraProps } from 'react-markdown';
import style from './WideTable.module.css';

/** A table whose columns stay wide enough to be read: in a narrow place it scrolls sideways. */
function WideTable({ children }: { readonly children?: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled by keys.
    <section className={style.wide} aria-label="表格，可横向滚动" tabIndex={0}>
      <table>{children}</table>
    </section>
  );
}

/** What stands in a cell has a width of its own: a number needs less than a sentence. */
const Cell = ({ node: _, children, ...cell }: ComponentProps<'td'> & ExtraProps) => (
  <td {...cell}>
    <span>{children}</span>
  </td>
);

export const wideTables: Components = { table: WideTable, td: Cell };
