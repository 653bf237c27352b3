import { type ReactNode, useState } from 'react';
import style from './process.module.css';

/** A line that shows more of itself on request. */
export function Expandable({
  isOpenAtFirst = false,
  summary,
  children,
}: {
  readonly isOpenAtFirst?: boolean;
  readonly summary: ReactNode;
  readonly children: ReactNode;
}) {
  const [isOpen, setIsOpen] = useState(isOpenAtFirst);
  return (
    <>
      <button
        type="button"
        className={style.more}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {summary}
      </button>
      {isOpen && <div className={style.detail}>{children}</div>}
    </>
  );
}
