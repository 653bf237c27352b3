import { CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { Icon } from '../../kit/Icon';

export interface WorkOutcome {
  readonly tone: 'success' | 'info' | 'danger';
  readonly text: string;
}

const icons = { success: CircleCheck, info: Info, danger: TriangleAlert };

/** How the last thing that a form did went. */
export function WorkMessage({ outcome }: { readonly outcome: WorkOutcome | undefined }) {
  if (!outcome) return null;
  return (
    <p className={`notice notice-${outcome.tone}`} role="status">
      <Icon of={icons[outcome.tone]} />
      <span className="grow">{outcome.text}</span>
    </p>
  );
}
