import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { objectsForPage } from './objects';

// Runs before the page's own code, in every page that the host's own windows load.
const objects = objectsForPage(
  { ipc: ipcRenderer, webUtils, platform: process.platform, env: process.env },
  { isTopFrame: window === window.top, address: location.href },
);

for (const [name, object] of Object.entries(objects ?? {})) {
  contextBridge.exposeInMainWorld(name, object);
}
