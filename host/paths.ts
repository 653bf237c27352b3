import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { desktop } from './desktop/port';

/** A development launch, or a program that was never installed. */
export const isDev = process.env.INKLOOM_DESKTOP_DEV === '1' || !desktop.app.isPackaged;

/** The folder of the host's own code files, from which the bridge script and the icons are found. */
export const hostCodeFolder = dirname(fileURLToPath(import.meta.url));

/** What an installed program brings along beside its own code. */
export const resourcesFolder = (): string =>
  (process as { resourcesPath?: string }).resourcesPath ?? '';

/** Where files lie that other programs read, the built-in skills among them. */
export const appRootPath = (): string =>
  desktop.app.getAppPath().replace(/\.asar$/, '.asar.unpacked');

const localPage = (name: string) => join(desktop.app.getAppPath(), 'dist', name);
export const localPageFile = (): string => localPage('index.html');
export const localPetPage = (): string => localPage('pet.html');
export const localPageAddress = (): string => pathToFileURL(localPageFile()).href;
/** The same page, in which nothing starts: it goes on showing that the workbench is opening. */
export const idlePageAddress = (reason: 'storage' | 'waiting'): string =>
  `${localPageAddress()}?${reason}#account-migration`;
