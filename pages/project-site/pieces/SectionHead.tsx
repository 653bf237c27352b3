import type { ReactNode } from 'react';

/** The head of a section, with a note and what else stands beside the title. */
export function SectionHead({
  title,
  sub,
  children,
}: {
  readonly title: string;
  readonly sub?: string;
  readonly children?: ReactNode;
}) {
  return (
    <div className="section-head">
      <h2>{title}</h2>
      {sub && <p>{sub}</p>}
      {children}
    </div>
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
