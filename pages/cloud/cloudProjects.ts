import type { Quenda } from '../../bridge/objects';
import type { RunEventPayload } from '../../shared/records/run';

/** The host's operations, as far as a cloud project has them. */
type CloudOperations = Partial<Quenda>;

/** What the service of cloud projects offers so far: nothing but to say so. */
const cloudProjectService: CloudOperations = {
  createProject: async () => {
    throw new Error('当前版本还不能创建云端项目，请保存在本地。');
  },
  listProjects: async () => [],
};

/**
 * The service seen as a bridge. It has every name: what the service lacks is refused, so that a
 * cloud project never gets an answer that was meant for the desktop.
 */
export const refusingTheRest = (service: CloudOperations): CloudOperations =>
  new Proxy(service, {
    get(target, name) {
      // Whoever awaits the object itself asks for "then".
      if (typeof name === 'symbol' || name === 'then') return undefined;
      if (Object.hasOwn(target, name)) return target[name as keyof CloudOperations];
      return async () => {
        throw new Error('云项目不支持此本机操作');
      };
    },
  });

export const cloudProjectBridge = refusingTheRest(cloudProjectService);

/** Events of the runs that work on the service. */
export const onCloudRunEvent =
  (_listener: (payload: RunEventPayload) => void): (() => void) =>
  () => {};

/** What cloud runs have cost, as far as it is known. */
export const cloudRunCharges = (
  _runIds: readonly string[],
): Readonly<Record<string, number>> => ({});
