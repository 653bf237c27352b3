import type { ReactNode } from 'react';
import style from './setup.module.css';

export function ChoiceChip({
  isActive,
  disabled,
  onClick,
  children,
}: {
  readonly isActive: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}) {
  return (
    <button
      type="button"
      className={style.choice}
      aria-pressed={isActive}
      disabled={disabled}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
