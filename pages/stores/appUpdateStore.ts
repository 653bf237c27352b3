import { create } from 'zustand';
import type { AppUpdateStatus } from '../../shared/records/shell';
import { bridge } from '../bridge/bridge';
import { errorText } from './errorText';

interface AppUpdateStore {
  readonly initialized: boolean;
  /** The author opened the dialog, or an update that has to be made did. */
  readonly isDialogOpen: boolean;
  readonly status: AppUpdateStatus | null;
  initialize(): Promise<void>;
  check(): Promise<void>;
  download(): Promise<void>;
  install(): Promise<void>;
  openDialog(): void;
  closeDialog(): void;
}

/** Which update `npm run dev` plays, such as `VITE_UPDATE_SIMULATION=required npm run dev`. */
const updateSimulationMode = (): string | undefined =>
  import.meta.env.DEV ? import.meta.env.VITE_UPDATE_SIMULATION : undefined;

const withUpdateError = (status: AppUpdateStatus | null, error: unknown): AppUpdateStatus | null =>
  status && {
    ...status,
    checking: false,
    downloading: false,
    installing: false,
    preparingInstall: false,
    error: errorText(error),
  };

let unsubscribe = () => {};

/** What the pages know of new versions of the program. */
export const useAppUpdateStore = create<AppUpdateStore>()((set, get) => {
  /** The dialog that a required update opened stays until the author may close it. */
  const receive = (status: AppUpdateStatus) =>
    set({ status, ...(status.enforcement?.required && { isDialogOpen: true }) });

  const runUpdateCall = async (operation: () => Promise<AppUpdateStatus>) => {
    try {
      set({ status: await operation() });
    } catch (error) {
      set({ status: withUpdateError(get().status, error) });
    }
  };

  return {
    initialized: false,
    isDialogOpen: false,
    status: null,
    async initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      const mode = updateSimulationMode();
      if (mode) {
        const { simulatedUpdateStatus } = await import('./simulatedUpdate');
        set({ status: simulatedUpdateStatus(mode), isDialogOpen: true });
        return;
      }
      unsubscribe();
      unsubscribe = bridge.onAppUpdateEvent(receive);
      await bridge.getAppUpdateStatus().then(receive, () => {});
    },
    check: () => runUpdateCall(bridge.checkAppUpdate),
    download: () => runUpdateCall(bridge.downloadAppUpdate),
    async install() {
      const { status } = get();
      if (!updateSimulationMode()) return runUpdateCall(bridge.installAppUpdate);
      const message = '开发环境模拟：不会调用真实安装器。';
      set({ status: status && { ...status, installing: true, message } });
    },
    openDialog: () => set({ isDialogOpen: true }),
    closeDialog: () => set({ isDialogOpen: false }),
  };
});
