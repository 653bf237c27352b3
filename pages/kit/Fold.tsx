import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Icon } from './Icon';

export interface FoldProps {
  readonly title: ReactNode;
  readonly children: ReactNode;
}

/** A line that opens what belongs to it, below itself. */
export function Fold({ title, children }: FoldProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        className="fold"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon of={isOpen ? ChevronDown : ChevronRight} size={12} />
        {title}
      </button>
      {isOpen && children}
    </>
  );
}
