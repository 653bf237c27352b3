import { rename } from 'node:fs/promises';

/** The damaged records of which their author has yet to hear, by the names that authors know. */
const untold: string[] = [];

/** There while somebody waits to be told. */
let hear: ((names: readonly string[]) => void) | undefined;

function tell(): void {
  if (!hear || untold.length === 0) return;
  hear(untold.splice(0));
  hear = undefined;
}

/**
 * Keeps a damaged record under another name, so that nothing is written over it. `move` may leave it
 * where it is as well, for a record without which nothing would be found.
 */
export async function keepAside(path: string, name: string, move = rename): Promise<void> {
  await move(path, `${path}.damaged-${Date.now()}`);
  untold.push(name);
  tell();
}

/** Answers once there is something to tell. A page that has been loaded anew takes the place of the old. */
export function awaitDamagedRecords(): Promise<readonly string[]> {
  hear?.([]);
  return new Promise((resolve) => {
    hear = resolve;
    tell();
  });
}
