import { loadAppConfig } from './appConfig';
import { operations, subscriptions } from './operations';

/** The window, the clipboard, the log, updates and the pet. */
export const shellOperations = {
  getAppConfig: loadAppConfig,
  ...operations([
    'writeClipboardText',
    'executeAppMenuAction',
    'openAccountManagement',
    'openFeedback',
    'openTutorial',
    'openSigningClaim',
    'logDevEvent',
    'markLatency',
    'awaitDamagedRecords',
    'analyticsTrack',
    'setAnalyticsSendInDev',
    'getDataDirectory',
    'openDataDirectory',
    'getAppUpdateStatus',
    'checkAppUpdate',
    'downloadAppUpdate',
    'installAppUpdate',
    'getPetPreferences',
    'setPetEnabled',
    'setPetState',
  ]),
  ...subscriptions('onAppUpdateEvent', 'onPetPreferencesChange'),
};
