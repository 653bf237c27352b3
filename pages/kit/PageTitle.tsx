import type { ReactNode } from 'react';

/** What a page is for, and what can be done on it. */
export function PageTitle({
  title,
  telling,
  children,
}: {
  readonly title: string;
  readonly telling: string;
  readonly children?: ReactNode;
}) {
  return (
    <header className="page-title">
      <div className="grow">
        <h2>{title}</h2>
        <p>{telling}</p>
      </div>
      {children}
    </header>
  );
}
