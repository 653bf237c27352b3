import { accountHostChannels, accountWorkChannels, authChannels } from './channels/account';
import {
  automationChannels,
  conversationQueueChannels,
  goalChannels,
  imageAttachmentChannels,
  modelGatewayChannels,
  modelTracePush,
  runChannels,
  runFeedbackChannels,
  runtimeChannels,
} from './channels/agent';
import { bookChannels, bookRunChannels } from './channels/books';
import {
  communitySkillChannels,
  expertChannels,
  feedChannels,
  materialChannels,
  skillChannels,
  skillRegistryChannels,
  userSkillChannels,
} from './channels/catalogues';
import { petChannels } from './channels/pet';
import {
  projectChannels,
  projectFactsChannels,
  projectSiteChannels,
  projectTransferChannels,
} from './channels/projects';
import {
  analyticsChannels,
  desktopUiChannels,
  shellChannels,
  updateChannels,
} from './channels/shell';

/** The requests that the host binds in one go, with the pushes that belong to them. */
export const mainTable = {
  ...shellChannels,
  ...updateChannels,
  ...analyticsChannels,
  ...projectChannels,
  ...projectTransferChannels,
  ...projectSiteChannels,
  ...projectFactsChannels,
  ...authChannels,
  ...accountWorkChannels,
  ...skillChannels,
  ...skillRegistryChannels,
  ...communitySkillChannels,
  ...userSkillChannels,
  ...expertChannels,
  ...materialChannels,
  ...feedChannels,
  ...runtimeChannels,
  ...modelGatewayChannels,
  ...imageAttachmentChannels,
  ...runChannels,
  ...runFeedbackChannels,
  ...goalChannels,
  ...bookRunChannels,
};

/** Everything that the page object `quenda` offers. */
export const quendaTable = {
  ...mainTable,
  ...conversationQueueChannels,
  ...automationChannels,
  ...bookChannels,
  ...petChannels,
};

/** Every row there is; channel names are unique in it. */
export const allRows = [
  ...Object.values(quendaTable),
  ...Object.values(desktopUiChannels),
  ...Object.values(accountHostChannels),
  modelTracePush,
];
