import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { programPackage } from '../host/agent/codex/programPackage.mjs';
import { run } from './run.mjs';

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Every build of the host gives its bundles new names. What earlier ones left goes after a day: until
 * then a workbench may still be loading what it was started from.
 * @param {string} root
 * @param {import('esbuild').Metafile} built
 */
function removeOldBundles(root, { outputs }) {
  for (const name of readdirSync(join(root, 'out', 'host'))) {
    const path = join(root, 'out', 'host', name);
    const status = statSync(path, { throwIfNoEntry: false });
    const isOld = status?.isFile() && status.mtimeMs < Date.now() - DAY_MS;
    if (isOld && !(`out/host/${name}` in outputs)) rmSync(path, { force: true });
  }
}

/**
 * Builds the host and the scripts that it gives to its pages.
 * @param {string} root
 * @param {string} folder
 * @param {import('esbuild').BuildOptions} options for the host alone
 */
export async function bundleHost(root, folder, options) {
  const { build } = await import('esbuild');
  const common = {
    absWorkingDir: root,
    bundle: true,
    target: 'node20',
    logLevel: /** @type {const} */ ('warning'),
  };
  const [{ metafile }] = await Promise.all([
    build({
      ...common,
      // The second one runs in threads of its own, the third one as a program of its own.
      entryPoints: ['host/index.ts', 'host/disk/threads/tasks.ts', 'host/disk/scout.ts'],
      outbase: 'host',
      outdir: join(folder, 'host'),
      outExtension: { '.js': '.mjs' },
      format: 'esm',
      platform: 'node',
      splitting: true,
      ...options,
      metafile: true,
    }),
    build({
      ...common,
      entryPoints: ['bridge/preload.ts'],
      outfile: join(folder, 'bridge', 'preload.cjs'),
      format: 'cjs',
      external: ['electron'],
    }),
    build({
      ...common,
      entryPoints: ['host/desktop/chromium/pageScript.ts'],
      outfile: join(folder, 'bridge', 'pageScript.js'),
      format: 'iife',
      globalName: 'pageScript',
    }),
  ]);
  return metafile;
}

/**
 * Host, bridge and service are bundled by esbuild, the pages by Vite; each only when one of its
 * sources changed since the last time.
 * @type {Record<string, { sources: string[], result: string, build: (root: string, stamp: string) => Promise<unknown> }>}
 */
export const parts = {
  host: {
    sources: ['host', 'bridge', 'shared', 'lib'],
    result: 'out/host/index.mjs',
    build: async (root, stamp) => {
      const define = { HOST_BUILD: JSON.stringify(stamp) };
      const options = { packages: /** @type {const} */ ('external'), sourcemap: true, define };
      const metafile = await bundleHost(root, 'out', options);
      removeOldBundles(root, metafile);
      // Where an installed program keeps the agent program.
      mkdirSync(join(root, 'out', 'resources'), { recursive: true });
      const program = join(root, 'out', 'resources', 'codex');
      if (!existsSync(program)) {
        // Where the folder was moved, a link leads into its old place.
        rmSync(program, { force: true });
        symlinkSync(programPackage(), program, 'junction');
      }
    },
  },
  service: {
    sources: ['service', 'shared'],
    result: 'out/service/main.mjs',
    build: async (root) => {
      const { build } = await import('esbuild');
      await build({
        absWorkingDir: root,
        bundle: true,
        target: 'node20',
        logLevel: 'warning',
        entryPoints: ['service/main.ts'],
        outfile: 'out/service/main.mjs',
        format: 'esm',
        platform: 'node',
        packages: 'external',
        sourcemap: true,
      });
    },
  },
  pages: {
    sources: ['pages', 'bridge', 'shared', 'lib', 'public'],
    result: 'dist/index.html',
    build: async (root) => {
      // A test runner that starts this has set it to "test": the pages would be made for development.
      process.env.NODE_ENV = 'production';
      const { build } = await import('vite');
      await build({
        root: join(root, 'pages'),
        configFile: join(root, 'vite.config.ts'),
        logLevel: 'warn',
      });
    },
  },
};

/**
 * A text that changes when a file is added, removed or written.
 * @param {string} path
 * @returns {string}
 */
const traceOf = (path) => {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status?.isDirectory()) return `${path} ${status?.mtimeMs} ${status?.size}\n`;
  return readdirSync(path)
    .sort()
    .map((name) => traceOf(join(path, name)))
    .join('');
};

/**
 * @param {string} root
 * @param {readonly string[]} [names]
 */
export async function build(root, names = Object.keys(parts)) {
  const stampPath = join(root, 'out', 'stamps.json');
  /** @type {Record<string, string>} */
  const stamps = existsSync(stampPath) ? JSON.parse(readFileSync(stampPath, 'utf8')) : {};
  const common = ['package-lock.json', 'vite.config.ts', 'scripts/build.mjs'];
  /** @type {Map<string, string>} */
  const traces = new Map();
  /** @param {string} source */
  const traceOnce = (source) => {
    const trace = traces.get(source) ?? traceOf(join(root, source));
    traces.set(source, trace);
    return trace;
  };
  const changed = names.flatMap((name) => {
    const part = parts[name];
    if (!part) throw new Error(`没有名为 ${name} 的构建部分`);
    const trace = [...common, ...part.sources].map(traceOnce).join('');
    const stamp = createHash('sha256').update(trace).digest('hex');
    const isCurrent = stamps[name] === stamp && existsSync(join(root, part.result));
    return isCurrent ? [] : [{ name, stamp }];
  });
  if (changed.length === 0) return;
  console.log(`正在构建：${changed.map(({ name }) => name).join('、')}`);
  await Promise.all(
    changed.map(async ({ name, stamp }) => {
      await run(process.execPath, [join(root, 'scripts', 'buildPart.mjs'), root, name, stamp]);
      stamps[name] = stamp;
    }),
  );
  // The pages alone leave nothing in this folder.
  mkdirSync(dirname(stampPath), { recursive: true });
  writeFileSync(stampPath, JSON.stringify(stamps, null, 2));
}
