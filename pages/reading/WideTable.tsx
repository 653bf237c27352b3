import type { ReactNode } from 'react';
import style from './WideTable.module.css';

/** A table whose columns stay wide enough to be read: in a narrow place it scrolls sideways. */
export function WideTable({ children }: { readonly children?: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled by keys.
    <section className={style.wide} aria-label="表格，可横向滚动" tabIndex={0}>
      <table>{children}</table>
    </section>
  );
}
