import { AccountMenuItems } from '../account/AccountCorner';
import { laterPart } from '../kit/laterPart';
import { MentionPopup } from '../workspace/composer/Composer';
import { ProcessTimeline } from '../workspace/process/ProcessPanel';

// The workspace opens without these; they are there by the time that someone asks for them.
export const RightPanel = laterPart(async () => (await import('./RightPanel')).RightPanel);
export const ConversationSearchDialog = laterPart(
  async () =>
    (await import('../workspace/sidebar/ConversationSearchDialog')).ConversationSearchDialog,
);
export const DialogRequestHost = laterPart(
  async () => (await import('./DialogRequestHost')).DialogRequestHost,
);
export const SettingsDialog = laterPart(
  async () => (await import('./settings/SettingsDialog')).SettingsDialog,
);
export const InternalSettingsDialog = laterPart(
  async () => (await import('./settings/InternalSettingsDialog')).InternalSettingsDialog,
);
export const CreditCenterDialog = laterPart(
  async () => (await import('../account/creditCenter/CreditCenterDialog')).CreditCenterDialog,
);
export const InvitationDialog = laterPart(
  async () => (await import('../account/invitation/InvitationDialog')).InvitationDialog,
);
export const SignInDialog = laterPart(
  async () => (await import('../account/SignInDialog')).SignInDialog,
);
export const NewProjectScreen = laterPart(async () => {
  const [screen, { ideaRecalled }] = await Promise.all([
    import('./newProject/NewProjectScreen'),
    import('./newProject/idea'),
  ]);
  await ideaRecalled;
  return screen.NewProjectScreen;
});

// These open by themselves, or hardly ever.
export const AccountLayer = laterPart(
  async () => (await import('../account/AccountLayer')).AccountLayer,
);
export const AppUpdateDialog = laterPart(
  async () => (await import('./updates/AppUpdateDialog')).AppUpdateDialog,
);
export const PreparationDialog = laterPart(
  async () => (await import('./PreparationDialog')).PreparationDialog,
);
/** No part of an installed program. */
export const DevAnalyticsPanel = import.meta.env.DEV
  ? laterPart(async () => (await import('./devAnalytics/DevAnalyticsPanel')).DevAnalyticsPanel)
  : undefined;

export function loadLaterParts(): void {
  requestIdleCallback(() => {
    import('./keptFocus').then(({ keepFocus }) => keepFocus()).catch(() => {});
    import('./textHabits').then(({ breakTextHabits }) => breakTextHabits()).catch(() => {});
    for (const { load } of [
      ProcessTimeline,
      RightPanel,
      MentionPopup,
      AccountMenuItems,
      ConversationSearchDialog,
      DialogRequestHost,
      SettingsDialog,
      InternalSettingsDialog,
      SignInDialog,
      CreditCenterDialog,
      InvitationDialog,
      NewProjectScreen,
    ]) {
      load().catch(() => {});
    }
  });
}
