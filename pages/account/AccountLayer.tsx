import { useEffect } from 'react';
import { bridge } from '../bridge/bridge';
import { DialogNet } from '../kit/DialogNet';
import { signedInUserId, useSignedInUserId } from '../stores/authStore';
import { useFeatureReleases } from '../stores/featureReleases';
import { useSettingsStore } from '../stores/settingsStore';
import { InvitationBadge } from './invitation/InvitationBadge';
import { AnnouncementDialog } from './news/AnnouncementDialog';
import { useAnnouncementStore } from './news/announcementStore';
import { FeatureTourDialog } from './news/FeatureTourDialog';
import { ProfileDialog } from './profile/ProfileDialog';
import { ReleaseNotesDialog } from './releases/ReleaseNotesDialog';

/** Asks once for each author what there is to tell them. */
function useNews(userId: string | undefined): void {
  useEffect(() => {
    if (!userId) return;
    const { setInvitationBadgeShown, showAccountDialog } = useSettingsStore.getState();
    void useFeatureReleases.getState().refresh();
    bridge
      .getInvitationStatus()
      .then(({ campaign, bubble }) => {
        if (signedInUserId() === userId)
          setInvitationBadgeShown(campaign.enabled && bubble.enabled);
      })
      .catch(() => {});
    return () => {
      setInvitationBadgeShown(false);
      // Else it would greet whoever signs in next.
      showAccountDialog(null);
    };
  }, [userId]);
}

/** What the author's account adds to the window, over its columns. */
export function AccountLayer() {
  useNews(useSignedInUserId());
  const dialog = useSettingsStore((settings) => settings.accountDialog);
  const showAccountDialog = useSettingsStore((settings) => settings.showAccountDialog);
  const isBadgeShown = useSettingsStore((settings) => settings.isInvitationBadgeShown);
  const close = () => showAccountDialog(null);
  const news = useAnnouncementStore();
  return (
    <>
      {isBadgeShown && (
        <InvitationBadge
          onOpen={() => useSettingsStore.getState().showInvitation('account_menu')}
        />
      )}
      <DialogNet isOpen={dialog === 'profile'} onClose={close}>
        <ProfileDialog open={dialog === 'profile'} onOpenChange={close} />
      </DialogNet>
      <DialogNet isOpen={dialog === 'releases'} onClose={close}>
        <ReleaseNotesDialog open={dialog === 'releases'} onClose={close} />
      </DialogNet>
      <DialogNet isOpen={news.current !== undefined} onClose={news.close}>
        <AnnouncementDialog />
      </DialogNet>
      <FeatureTourDialog />
    </>
  );
}
