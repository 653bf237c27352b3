import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/**
 * Runs a module of the project that is written in TypeScript, in this process.
 * @param {string} root
 * @param {string} entry
 */
export async function runSource(root, entry) {
  const { build } = await import('esbuild');
  const outfile = join(root, 'out', entry.replace(/\.ts$/, '.mjs'));
  await build({
    absWorkingDir: root,
    entryPoints: [entry],
    outfile,
    bundle: true,
    format: 'esm',
    platform: 'node',
    packages: 'external',
    target: 'node20',
  });
  return import(pathToFileURL(outfile).href);
}
