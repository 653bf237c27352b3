// The one command to the running workbench: `npm start`.
import { join } from 'node:path';
import { servePages } from './pageServer.mjs';
import { runWorkbench } from './workbench.mjs';

await runWorkbench({ servePages: (root) => servePages(join(root, 'dist')) });
