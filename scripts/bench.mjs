// The project's measurements: `npm run bench`, with `-- --json` one JSON line a figure, with `-- typing`
// only those of that file.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { runSource } from './source.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
await ensurePackages(root);
const [shell] = await Promise.all([findDesktopShell(root), build(root)]);
process.env.INKLOOM_BROWSER = shell.program;
// The measurements also load modules of the host, which ask at once.
process.env.INKLOOM_DESKTOP_DEV = '1';
await runSource(root, 'bench/index.ts');
