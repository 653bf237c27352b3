import { create } from 'zustand';

export type ToastType = 'success' | 'warning' | 'error';

export interface ToastRecord {
  readonly id: number;
  readonly type: ToastType;
  readonly message: string;
  /** In milliseconds; 0 stays until it is dismissed. */
  readonly duration: number;
}

const MAX_TOASTS = 5;
const DEFAULT_DURATION = 3600;

const timers = new Map<number, ReturnType<typeof setTimeout>>();
let lastId = 0;

interface ToastStore {
  readonly toasts: readonly ToastRecord[];
  add(type: ToastType, message: string, duration?: number): number;
  remove(id: number): void;
  clear(): void;
}

/** The short notices that any page may raise. */
export const useToastStore = create<ToastStore>()((set, get) => ({
  toasts: [],
  add(type, message, duration = DEFAULT_DURATION) {
    // What is said again takes the place of what stands there already.
    const same = get().toasts.find((shown) => shown.type === type && shown.message === message);
    if (same) get().remove(same.id);
    lastId += 1;
    const id = lastId;
    const toasts = [...get().toasts, { id, type, message, duration }];
    for (const { id: old } of toasts.slice(0, -MAX_TOASTS)) get().remove(old);
    set({ toasts: toasts.slice(-MAX_TOASTS) });
    if (duration > 0) {
      timers.set(
        id,
        setTimeout(() => get().remove(id), duration),
      );
    }
    return id;
  },
  remove(id) {
    clearTimeout(timers.get(id));
    timers.delete(id);
    set({ toasts: get().toasts.filter((toast) => toast.id !== id) });
  },
  clear() {
    for (const { id } of get().toasts) get().remove(id);
  },
}));

const raise = (type: ToastType) => (message: string, duration?: number) =>
  useToastStore.getState().add(type, message, duration);

export const toast = {
  success: raise('success'),
  warning: raise('warning'),
  error: raise('error'),
  dismiss: (id: number) => useToastStore.getState().remove(id),
};
