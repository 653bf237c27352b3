import type { ReactNode } from 'react';
import { classes } from '../kit/classes';
import { SectionHead } from '../kit/Section';
import style from './skills.module.css';

/** A part of a shelf, under its own head. */
export function ShelfSection({
  title,
  telling,
  isFeatured = false,
  children,
}: {
  readonly title: string;
  readonly telling: string;
  readonly isFeatured?: boolean;
  readonly children: ReactNode;
}) {
  return (
    <>
      <SectionHead title={title} sub={telling} />
      <div className={classes(style.goods, isFeatured && style.featured)}>{children}</div>
    </>
  );
}
