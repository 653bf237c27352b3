import { realpathSync, statfsSync } from 'node:fs';

/** What a folder's disk said when it was asked. */
export type Sighting =
  { readonly path: string } | { readonly code?: string; readonly message: string };

// Runs as a program of its own. A call to a disk that has fallen silent never returns, and cannot even
// be ended: were it the host's own, the host could not end either.
function look(folder: string): Sighting {
  try {
    const path = realpathSync.native(folder);
    // The path alone may come from memory; how much room there is only the disk itself can tell.
    statfsSync(path);
    return { path };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return { code, message };
  }
}

process.on('message', (folder: string) => process.send?.(look(folder)));
process.send?.('ready');
