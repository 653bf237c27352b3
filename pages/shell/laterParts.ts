import { lazy } from 'react';

const loadRightPanel = () => import('./RightPanel');
const loadSearch = () => import('../workspace/sidebar/ConversationSearchDialog');
const loadRequests = () => import('./DialogRequestHost');
const loadSettings = () => import('./settings/SettingsDialogs');
const loadAccountLayer = () => import('../account/AccountLayer');
const loadCreditCenter = () => import('../account/creditCenter/CreditCenterDialog');
const loadInvitation = () => import('../account/invitation/InvitationDialog');
const loadSignIn = () => import('../account/SignInDialog');
const loadUpdate = () => import('./updates/AppUpdateDialog');
const loadNewProject = () => import('./newProject/NewProjectScreen');

// The workspace opens without these; they are there by the time that someone asks for them.
export const RightPanel = lazy(async () => ({
  default: (await loadRightPanel()).RightPanel,
}));
export const ConversationSearchDialog = lazy(async () => ({
  default: (await loadSearch()).ConversationSearchDialog,
}));
export const DialogRequestHost = lazy(async () => ({
  default: (await loadRequests()).DialogRequestHost,
}));
export const SettingsDialogs = lazy(async () => ({
  default: (await loadSettings()).SettingsDialogs,
}));
export const AccountLayer = lazy(async () => ({
  default: (await loadAccountLayer()).AccountLayer,
}));
export const CreditCenterDialog = lazy(async () => ({
  default: (await loadCreditCenter()).CreditCenterDialog,
}));
export const InvitationDialog = lazy(async () => ({
  default: (await loadInvitation()).InvitationDialog,
}));
export const SignInDialog = lazy(async () => ({
  default: (await loadSignIn()).SignInDialog,
}));
export const AppUpdateDialog = lazy(async () => ({
  default: (await loadUpdate()).AppUpdateDialog,
}));
export const NewProjectScreen = lazy(async () => ({
  default: (await loadNewProject()).NewProjectScreen,
}));

export const PreparationDialog = lazy(async () => ({
  default: (await import('./PreparationDialog')).PreparationDialog,
}));
/** No part of an installed program. */
export const DevAnalyticsPanel = import.meta.env.DEV
  ? lazy(async () => ({
      default: (await import('./devAnalytics/DevAnalyticsPanel')).DevAnalyticsPanel,
    }))
  : undefined;

export function loadLaterParts(): void {
  requestIdleCallback(() => {
    for (const load of [
      loadRightPanel,
      loadSearch,
      loadRequests,
      loadSettings,
      loadSignIn,
      loadCreditCenter,
      loadInvitation,
      loadNewProject,
    ]) {
      load().catch(() => {});
    }
  });
}
