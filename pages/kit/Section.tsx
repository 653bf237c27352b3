import type { ReactNode } from 'react';

interface Head {
  readonly title: string;
  readonly sub?: string;
  readonly beside?: ReactNode;
}

/** The title of a part of a page. Beside it stand a note and what else belongs there. */
export const SectionHead = ({ title, sub, beside }: Head) => (
  <div className="section-head">
    <h2>{title}</h2>
    {sub && <p>{sub}</p>}
    {beside}
  </div>
);

/** A part of a page, below its title. */
export function Section({ children, ...head }: Head & { readonly children: ReactNode }) {
  return (
    <section className="section">
      <SectionHead {...head} />
      {children}
    </section>
  );
}

/** Stands where the first row of a section would. */
export function SectionNone({ children }: { readonly children: ReactNode }) {
  return <p className="section-none">{children}</p>;
}

/** Says how much a list leaves out. */
export function OverflowNote({ hidden }: { readonly hidden: number }) {
  return hidden > 0 && <p className="section-none">还有 {hidden} 项</p>;
}
