import type { Quenda } from '../../bridge/objects';
import type { CloudProjectService } from './cloudProjectService';

/** The host's operations, as far as a cloud project has them. */
export type CloudOperations = Partial<Quenda>;

/** An author whose works all lie on this machine never loads it. */
const load = async (): Promise<CloudProjectService> =>
  (await import('./cloudProjectService')).cloudProjectService;

type Operation = (...args: readonly unknown[]) => unknown;

/**
 * The service of cloud projects seen as a bridge. It has every name: what the service lacks is refused,
 * so that a cloud project never gets an answer that was meant for the desktop.
 */
export const cloudProjectBridge: CloudOperations = new Proxy(
  {},
  {
    get(_target, name) {
      // Whoever awaits the object itself asks for "then".
      if (typeof name === 'symbol' || name === 'then') return undefined;
      return async (...args: readonly unknown[]) => {
        const { operations } = await load();
        if (!Object.hasOwn(operations, name)) throw new Error('云项目不支持此本机操作');
        return (operations[name as keyof CloudOperations] as Operation)(...args);
      };
    },
  },
);

/** What the service does beyond the host's operations. */
export const cloudProjects = {
  deleteConversations: async (projectId: string, conversationIds: readonly string[]) =>
    (await load()).deleteConversations(projectId, conversationIds),
  fileBlob: async (projectId: string, path: string) => (await load()).fileBlob(projectId, path),
  /** The project as it stands now, with the messages of one conversation. */
  readSnapshot: async (projectId: string, conversationId: string) =>
    (await load()).readSnapshot(projectId, conversationId),
};
