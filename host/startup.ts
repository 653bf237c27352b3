import { setTimeout as pause } from 'node:timers/promises';
import { conversationKey } from '../shared/conversationKey';
import { allTurns } from '../shared/inTurn';
import { activeAgentRuns, shutdownAgentProcesses } from './agent/activeRuns';
import { deleteThreads } from './agent/codex/codexHome';
import { runtimeHandlers } from './agent/codex/handlers';
import { runFeedbackHandlers } from './agent/feedback/runFeedback';
import { endGoals } from './agent/goals/goalRecord';
import { goalHandlers } from './agent/goals/goalService';
import {
  conversationQueueHandlers,
  discardConversationQueue,
  handleAccountChange,
} from './agent/queue/messageQueue';
import { runHandlers } from './agent/run/handlers';
import { endLeftoverAgents } from './agent/run/leftoverAgents';
import {
  analyticsHandlers,
  initializeAnalytics,
  shutdownAnalytics,
} from './analytics/analyticsService';
import { configureAppIcon } from './appIcon';
import { registerApplicationMenu } from './applicationMenu';
import { accountWorkHandlers } from './auth/accountWork';
import {
  getDesktopAuthState,
  initializeFrontendAccountHost,
  setDesktopAuthStateChangeHandler,
} from './auth/authService';
import { registerDeepLinkLifecycle } from './auth/deepLink';
import { publishFrontendAccountCallback } from './auth/frontendAccountHost';
import {
  automationHandlers,
  startAutomationScheduler,
  stopAutomationScheduler,
} from './automation/scheduler';
import { bookHandlers, deconstructionHandlers } from './books/handlers';
import { recoverBooks } from './books/recovery';
import { interruptRuns } from './books/runEnd';
import { registerIpcHandlers } from './channels';
import { desktop } from './desktop/port';
import { note } from './devLog';
import { endWithoutWaiting } from './disk/reachFolder';
import { expertHandlers } from './experts/handlers';
import { outliveFaults } from './faults';
import { letWindowClose, registerWindowLifecycle } from './mainWindow';
import { materialHandlers } from './materials/handlers';
import { modelGatewayHandlers } from './modelGateway/handlers';
import { removeOldLogs } from './oldLogs';
import { petHandlers, showEnabledPet } from './pet/petWindow';
import { projectSiteHandlers } from './projects/archive/handlers';
import { draftHandlers, typedInto } from './projects/drafts';
import { projectFactsHandlers } from './projects/facts/recounts';
import { projectHandlers } from './projects/handlers';
import { initializeProjectIndex } from './projects/projectIndex';
import { setRoomAside } from './projects/spareRoom';
import { exportProjectLog } from './projects/transfer/exportProjectLog';
import { syncCloudProjects } from './projects/transfer/syncCloudProjects';
import { settleImport } from './projects/transfer/unfinishedImport';
import { shellHandlers } from './shellHandlers';
import { communitySkillHandlers } from './skills/community/handlers';
import { skillHandlers } from './skills/handlers';
import { userSkillHandlers } from './skills/own/handlers';
import { cleanupUserSkillStorage } from './skills/own/skillUsage';
import { skillRegistryHandlers } from './skills/registry/handlers';
import { appUpdates, updateHandlers } from './updates/handlers';
import { fileHandlers } from './workspace/handlers';
import { imageAttachmentHandlers } from './workspace/imageAttachments';
import { saveDrafts } from './workspace/projectFiles';
import { feedHandlers } from './zeroState/handlers';

const handlers = {
  ...shellHandlers,
  ...updateHandlers,
  ...analyticsHandlers,
  getDesktopAuthState,
  ...accountWorkHandlers,
  ...projectHandlers,
  ...draftHandlers,
  exportProjectLog,
  syncCloudProjects,
  deleteProject: async (projectId: string, mayTakeFolder?: boolean) => {
    await discardConversationQueue(projectId);
    await deleteThreads(desktop.app.getPath('userData'), projectId);
    await projectHandlers.deleteProject(projectId, mayTakeFolder);
  },
  deleteConversation: async (projectId: string, conversationId: string) => {
    await discardConversationQueue(projectId, conversationId);
    await deleteThreads(desktop.app.getPath('userData'), projectId, conversationId);
    await projectHandlers.deleteConversation(projectId, conversationId);
    const key = conversationKey(projectId, conversationId);
    for (const kind of ['composer', 'answers'] as const) {
      await draftHandlers.forgetDraft(projectId, kind, key);
    }
    await endGoals(projectId, conversationId);
  },
  ...fileHandlers,
  ...petHandlers,
  ...projectSiteHandlers,
  ...projectFactsHandlers,
  ...skillHandlers,
  ...userSkillHandlers,
  ...skillRegistryHandlers,
  ...communitySkillHandlers,
  ...materialHandlers,
  ...expertHandlers,
  ...feedHandlers,
  ...bookHandlers,
  ...deconstructionHandlers,
  ...runtimeHandlers,
  ...modelGatewayHandlers,
  ...imageAttachmentHandlers,
  ...conversationQueueHandlers,
  ...runHandlers,
  ...runFeedbackHandlers,
  ...automationHandlers,
  ...goalHandlers,
};

/** Wires the host. The order matters: every channel is there before the first page loads. */
export function startHost(): void {
  outliveFaults();
  initializeFrontendAccountHost();
  const isOnlyOne = registerDeepLinkLifecycle(publishFrontendAccountCallback);
  setDesktopAuthStateChangeHandler(handleAccountChange);
  if (!isOnlyOne) return;

  registerIpcHandlers(handlers);
  keepCertificates();

  finishBeforeQuit();
  desktop.app.on('quit', endWithoutWaiting);

  void configureAppIcon();
  void registerApplicationMenu();
  void registerWindowLifecycle().then(showEnabledPet);
  desktop.app.on('before-quit', stopAutomationScheduler);
  desktop.app.on('before-quit', interruptRuns);
  desktop.app.on('before-quit', () => void shutdownAnalytics().catch(() => {}));
  void desktop.app.whenReady().then(startBackgroundWork);
}

/** A site that asks for one would get the first, and with it perhaps the author's name. */
function keepCertificates(): void {
  type Question = [{ preventDefault(): void }, unknown, string, unknown, (choice?: object) => void];
  desktop.app.on('select-client-certificate', (...[event, , , , answer]: Question) => {
    event.preventDefault();
    answer();
  });
}

const LAST_MOMENT_MS = 3000;

/** Waits for the last writes, unless the disk has fallen silent. */
const inTime = (writes: Promise<unknown>) => Promise.race([writes, pause(LAST_MOMENT_MS)]);

/** The last words of a page come while its window closes: the host ends once they are in their files. */
function finishBeforeQuit(): void {
  desktop.app.on('will-quit', (event: { preventDefault(): void }) => {
    event.preventDefault();
    // An agent at work might write over them unseen: there they wait for the next start.
    for (const { projectId } of activeAgentRuns.values()) typedInto.delete(projectId);
    const saving = allTurns().then(() => Promise.allSettled([...typedInto].map(saveDrafts)));
    void inTime(saving).then(() => desktop.app.exit());
  });
}

/** Nobody waits for these, and one that fails stops no other. */
function startBackgroundWork(): void {
  const begin = (scope: string, work: Promise<unknown>) =>
    work.catch((error) => note({ scope, message: String(error), level: 'error' }));
  void begin('agent.leftovers', endLeftoverAgents());
  // Whatever runs by itself at set times asks where the works lie.
  void begin('projects.import', settleImport());
  void begin('book-deconstruction', recoverBooks());
  void begin('analytics', initializeAnalytics());
  void begin('projects.room', setRoomAside());
  void begin('skills.cleanup', cleanupUserSkillStorage());
  void begin('logs', removeOldLogs());
  void begin('automation', initializeProjectIndex().then(startAutomationScheduler));
  // An installer may end the program without asking.
  appUpdates.configureAppUpdateBeforeInstall(() => {
    letWindowClose();
    interruptRuns();
    return shutdownAgentProcesses().then(() => inTime(allTurns()));
  });
  void begin('updates.policy', appUpdates.refreshAppUpdatePolicy());
  void begin('updates', appUpdates.startAppUpdateAutoCheck());
  logReady();
}

function logReady(): void {
  note({
    scope: 'app.lifecycle',
    message: 'app.ready',
    level: 'info',
    data: {
      packaged: desktop.app.isPackaged,
      platform: process.platform,
      arch: process.arch,
      shell: process.versions.electron ?? process.versions.chrome,
      runtime: process.version,
      userData: desktop.app.getPath('userData'),
    },
  });
}
