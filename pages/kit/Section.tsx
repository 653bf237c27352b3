import type { ReactNode } from 'react';

/** A part of a page. Beside its title stand a note and what else belongs there. */
export function Section({
  title,
  note,
  beside,
  children,
}: {
  readonly title: string;
  readonly note?: string;
  readonly beside?: ReactNode;
  readonly children: ReactNode;
}) {
  return (
    <section className="section">
      <div className="section-head">
        <h2>{title}</h2>
        {note && <p>{note}</p>}
        {beside}
      </div>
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
