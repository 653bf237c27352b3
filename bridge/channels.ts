import * as account from './channels/account';
import * as agent from './channels/agent';
import * as books from './channels/books';
import * as catalogues from './channels/catalogues';
import * as files from './channels/files';
import * as pet from './channels/pet';
import * as projects from './channels/projects';
import * as shell from './channels/shell';
import * as skills from './channels/skills';

/**
 * All that pages ask of the host, and all that it tells them unasked. One row says everything about
 * one operation:
 *
 *     renameProject: request<(projectId: string, name: string) => ProjectRecord>('projects:rename'),
 *
 * So a page can call `quenda.renameProject(id, name)`, and `host/startup.ts` does not compile until
 * some area of the host brings a function `renameProject`. A row made with `push` becomes a
 * subscription: `quenda.onAgentRunEvent(callback)`. The two smaller objects that pages have beside
 * `quenda` come from tables of the same kind, `desktopUiChannels` and `accountHostChannels`.
 */
export const quendaTable = {
  ...shell.shellChannels,
  ...shell.updateChannels,
  ...shell.analyticsChannels,

  ...account.authChannels,
  ...account.accountWorkChannels,

  ...projects.projectChannels,
  ...projects.draftChannels,
  ...projects.projectSiteChannels,
  ...projects.projectFactsChannels,
  ...projects.projectTransferChannels,

  ...files.fileChannels,

  ...agent.conversationQueueChannels,
  ...agent.runChannels,
  ...agent.runFeedbackChannels,
  ...agent.goalChannels,
  ...agent.automationChannels,
  ...agent.imageAttachmentChannels,
  ...agent.modelGatewayChannels,
  ...agent.runtimeChannels,

  ...skills.skillChannels,
  ...skills.skillRegistryChannels,
  ...skills.communitySkillChannels,
  ...skills.userSkillChannels,

  ...catalogues.expertChannels,
  ...catalogues.materialChannels,
  ...catalogues.feedChannels,

  ...books.bookChannels,
  ...books.deconstructionChannels,

  ...pet.petChannels,
};
