import { useEffect, useState } from 'react';
import type { InvitationPromptInput, InvitationStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { track } from '../../stores/analytics';
import { useSettingsStore } from '../../stores/settingsStore';
import { InvitationPanel } from './InvitationPanel';
import styles from './invitation.module.css';
import { useInvitation } from './useInvitation';

const TITLE = '邀请好友，一起得算力';
const SUBTITLE = '好友通过你的链接注册并产生算力消耗后，你得算力。';

/** Friends invited: the link to send them, what they have earned, and the code of one's own friend. */
export function InvitationDialog() {
  const source = useSettingsStore((settings) => settings.invitationSource);
  const showInvitation = useSettingsStore((settings) => settings.showInvitation);
  const isOpen = source !== null;
  const invitation = useInvitation(isOpen);
  const { status } = invitation;
  const [texts, setTexts] = useState<InvitationStatus['copy']['dialog']>();
  if (status && status.copy.dialog !== texts) setTexts(status.copy.dialog);
  useEffect(() => {
    if (source) track('invite_dialog_opened', { source, dialogKind: 'invite' });
  }, [source]);

  const close = () => showInvitation(null);
  const dismiss = (dismissMethod: string, prompt: InvitationPromptInput) => {
    bridge.recordInvitationPrompt(prompt).catch(() => {});
    track('invite_dialog_dismissed', { source, dismissMethod });
    close();
  };
  const scenario = status?.prompts[0]?.scenario ?? 'first_value';
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && close()}
      title={texts?.title || TITLE}
      description={texts?.subtitle || SUBTITLE}
      className="dialog-tall"
      width={520}
      footer={
        status?.campaign.enabled && (
          <>
            <Button
              tone="quiet"
              isSmall
              className={styles.optOut}
              onClick={() => {
                useSettingsStore.getState().setInvitationBadgeShown(false);
                dismiss('opt_out', { action: 'opt_out' });
              }}
            >
              不再提醒我
            </Button>
            <span className="grow" />
            <Button
              onClick={() =>
                dismiss('close_button', { action: 'dismissed', kind: 'modal', scenario })
              }
            >
              关闭
            </Button>
          </>
        )
      }
    >
      <InvitationPanel source={source ?? ''} onClose={close} {...invitation} />
    </Dialog>
  );
}
