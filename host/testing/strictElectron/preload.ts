import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { compileFunction } from 'node:vm';
import type { BridgeObjects } from '../../../bridge/objects';

/** In its sandbox the script can load these, and `electron`. */
const ALLOWED = /^(?:node:)?(?:events|timers|url)$/;

/** Runs the script that gives a page its bridge, as the sandbox of a page does, and answers the objects. */
export function runPreload(path: string, address: string, ipcRenderer: object): BridgeObjects {
  const objects: Record<string, unknown> = {};
  const contextBridge = {
    exposeInMainWorld: (name: string, object: unknown) => {
      objects[name] = object;
    },
  };
  const load = (name: string) => {
    if (name === 'electron') return { contextBridge, ipcRenderer, webUtils: {} };
    if (ALLOWED.test(name)) return createRequire(import.meta.url)(name);
    throw new Error(`module not found: ${name}`);
  };
  const location = new URL(address);
  const window = { location, top: {} };
  window.top = window;
  const { platform, env } = process;
  const surroundings = { require: load, process: { platform, env }, window, location, module: {} };
  compileFunction(
    readFileSync(path, 'utf8'),
    Object.keys(surroundings),
  )(...Object.values(surroundings));
  return objects as unknown as BridgeObjects;
}
