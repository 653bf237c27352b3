import { create } from 'zustand';

interface CloudError {
  readonly error: string | null;
  /** The service has answered, and says no: asking again will not help. */
  readonly isRefusal: boolean;
}

/** Why the last request about a cloud project failed; null once one has succeeded. */
export const useCloudErrorStore = create<CloudError>()(() => ({ error: null, isRefusal: false }));
