// What drives windows of its own, and is no test: `npm run storm -- 6` plays hours of bad luck in six minutes;
// `npm run bench` measures, with `-- --json` one JSON line a figure, with `-- typing` only those of that file.
import { dirname } from 'node:path';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { runSource } from './source.mjs';

const root = dirname(import.meta.dirname);
const [entry = ''] = process.argv.splice(2, 1);
await ensurePackages(root);
const [shell] = await Promise.all([findDesktopShell(root), build(root)]);
process.env.INKLOOM_BROWSER = shell.program;
// Modules of the host may be loaded as well, and ask at once.
process.env.INKLOOM_DESKTOP_DEV = '1';
await runSource(root, entry);
