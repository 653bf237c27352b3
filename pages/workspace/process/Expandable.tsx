import { type ReactNode, useState } from 'react';
import style from './process.module.css';

/** A line that shows more of itself on request. */
export function Expandable({
  label,
  isOpenAtFirst = false,
  summary,
  children,
}: {
  readonly label?: string;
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
        aria-label={label}
        onClick={() => setIsOpen(!isOpen)}
      >
        {summary}
      </button>
      {isOpen && <div className={style.detail}>{children}</div>}
    </>
  );
}
