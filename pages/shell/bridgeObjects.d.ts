import type { BridgeObjects } from '../../bridge/objects';

declare global {
  /** Placed by the shell; absent when the page runs in a plain browser. */
  interface Window extends Partial<BridgeObjects> {}
}
