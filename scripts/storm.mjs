// Hours of bad luck in minutes: `npm run storm -- 6`.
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
await runSource(root, 'e2e/storm/index.ts');
