import { installDesktop } from './desktop/port';

/** Written into an installed program by whoever gathers it: where its service is. */
declare const GATHERED_ADDRESSES: Readonly<Record<string, string>> | undefined;

// They stand in the environment before anything looks there; the pages' bridge does so too.
if (typeof GATHERED_ADDRESSES !== 'undefined') {
  for (const [name, address] of Object.entries(GATHERED_ADDRESSES)) process.env[name] ??= address;
}

// A program that was started from the Dock is not told where its author's own tools lie.
if (process.platform === 'darwin') {
  process.env.PATH = `${process.env.PATH || '/usr/bin:/bin'}:/opt/homebrew/bin:/usr/local/bin`;
}

// On some machines with Windows, PATH has lost the system's own folder.
if (process.platform === 'win32') {
  process.env.PATH = `${process.env.PATH};${process.env.SystemRoot}\\System32`;
}

// Both shells are loaded only where they belong: without its own runtime Electron's package tries
// to download the program.
const desktop = process.versions.electron
  ? (await import('./desktop/electron')).electronDesktop
  : (await import('./desktop/chromium')).chromiumDesktop;
installDesktop(desktop);

// Other modules read the packaged flag while they load, so it is settled before they do.
if (process.env.INKLOOM_FORCE_DEV === '1') {
  Object.defineProperty(desktop.app, 'isPackaged', { value: false });
}

// Whoever names a folder for the data wants all of it there, the list of works included.
if (process.argv.some((arg) => arg.startsWith('--user-data-dir='))) {
  desktop.app.setPath('home', desktop.app.getPath('userData'));
}

const { startHost } = await import('./startup');
startHost();
