import type { CSSProperties, ReactNode } from 'react';
import styles from './specimens.module.css';

/** One group of specimens; its width counts in twelfths of the page. */
export function Specimen({
  title,
  width = 6,
  children,
}: {
  readonly title: string;
  readonly width?: number;
  readonly children: ReactNode;
}) {
  return (
    <section className={styles.specimen} style={{ '--w': width } as CSSProperties}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}
