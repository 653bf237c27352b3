// The project's measurements: `npm run bench`, with `-- --json` one JSON line a figure.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './packages.mjs';
import { run } from './run.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
await ensurePackages(root);
const [shell] = await Promise.all([findDesktopShell(root), build(root)]);
const { build: bundle } = await import('esbuild');
await bundle({
  absWorkingDir: root,
  entryPoints: ['bench/index.ts'],
  outfile: 'out/bench/index.mjs',
  bundle: true,
  format: 'esm',
  platform: 'node',
  packages: 'external',
  target: 'node20',
});
const env = { ...process.env, INKLOOM_BROWSER: shell.program };
await run(process.execPath, ['out/bench/index.mjs', ...process.argv.slice(2)], { cwd: root, env });
