import { InternalSettingsDialog } from './InternalSettingsDialog';
import { SettingsDialog } from './SettingsDialog';

export function SettingsDialogs() {
  return (
    <>
      <SettingsDialog />
      <InternalSettingsDialog />
    </>
  );
}
