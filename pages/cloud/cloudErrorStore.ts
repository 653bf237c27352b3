import { create } from 'zustand';

/** Why the last request about a cloud project failed; null once one has succeeded. */
export const useCloudErrorStore = create<{ readonly error: string | null }>()(() => ({
  error: null,
}));
