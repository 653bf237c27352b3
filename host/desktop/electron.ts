import electron from 'electron';
import type { Desktop } from './port';

/** Electron serves the port as it is. */
export const electronDesktop = electron as unknown as Desktop;
