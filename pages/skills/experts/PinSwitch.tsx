import type { ExpertRecord } from '../../../shared/records/expert';
import { Switch } from '../../kit/Toggle';
import { useConversationStore } from '../../stores/conversationStore';

/** Whether an expert stands in the composer's menu, and how to change it. */
export function useExpertPin({ id }: ExpertRecord) {
  const isPinned = useConversationStore(({ pinnedExpertIds }) => pinnedExpertIds.includes(id));
  const setExpertPinned = useConversationStore((store) => store.setExpertPinned);
  return { isPinned, toggle: () => void setExpertPinned(id, !isPinned) };
}

export function PinSwitch({
  expert,
  label,
}: {
  readonly expert: ExpertRecord;
  readonly label: string;
}) {
  const { isPinned, toggle } = useExpertPin(expert);
  return <Switch isOn={isPinned} onChange={toggle} label={label} />;
}
