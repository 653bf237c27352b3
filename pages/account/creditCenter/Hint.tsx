import { Info } from 'lucide-react';
import { Icon } from '../../kit/Icon';
import { Tooltip } from '../../kit/Tooltip';

/** A small mark that explains the word before it. */
export function Hint({ label, text }: { readonly label: string; readonly text: string }) {
  return (
    <Tooltip text={text} delayMs={200}>
      <button type="button" className="icon-btn icon-btn-small" aria-label={label}>
        <Icon of={Info} size={14} />
      </button>
    </Tooltip>
  );
}
