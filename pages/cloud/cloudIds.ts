import { isCloudId } from '../../shared/isCloudId';

/** A project, conversation or run that lives on the service: "cloud:", its owner and its id there. */
export const cloudId = (owner: string, id: string): string => `cloud:${owner}:${id}`;

export function parseCloudId(cloudId: string): { readonly owner: string; readonly id: string } {
  const [scheme, owner, id, ...rest] = cloudId.split(':');
  if (scheme !== 'cloud' || !owner || !id || rest.length > 0) throw new Error('云端标识无效');
  return { owner, id };
}

const CAPABILITIES = [
  'localDirectory',
  'editFiles',
  'localSkills',
  'messageQueue',
  'attachLocalFiles',
  'pinConversations',
  'localExecution',
] as const;

/** What can be done with a project, by where it lives. */
export type ProjectCapabilities = Readonly<Record<(typeof CAPABILITIES)[number], boolean>>;

const capabilities = (are: boolean) =>
  Object.fromEntries(CAPABILITIES.map((name) => [name, are])) as ProjectCapabilities;
const ofLocalProjects = capabilities(true);
const ofCloudProjects = capabilities(false);

export const projectCapabilities = (projectId: string): ProjectCapabilities =>
  isCloudId(projectId) ? ofCloudProjects : ofLocalProjects;
