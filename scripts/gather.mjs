import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { programPackage } from '../host/agent/codex/programPackage.mjs';
import { build, bundleHost } from './build.mjs';
import { run } from './run.mjs';

/** What the host loads at run time; everything else is built into it. */
const LOADED = ['electron-updater', 'sharp'];

/** What packages bring along for those who develop with them. */
const FOR_DEVELOPERS = /\.(map|[cm]?tsx?)$/;

/** Parts of the agent program that the workbench never starts. */
const UNUSED = /codex-resources[\\/]voice|codex-code-mode-host/;

const quiet = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];

/**
 * The agent program for another machine than this one.
 * @param {string} version
 * @param {string} folder
 * @param {readonly string[]} target
 */
async function fetchProgram(version, folder, target) {
  const [platform, arch] = target;
  const name = `@openai/codex-${platform}-${arch}`;
  const wanted = `${name}@npm:@openai/codex@${version}-${platform}-${arch}`;
  mkdirSync(folder, { recursive: true });
  await run('npm', ['install', '--force', '--no-save', '--prefix', folder, ...quiet, wanted]);
  return join(folder, 'node_modules', name);
}

/**
 * The pages as authors get them.
 * @param {string} root
 * @param {string} folder
 */
export async function gatherPages(root, folder) {
  await build(root, ['pages']);
  cpSync(join(root, 'dist'), folder, { recursive: true });
}

/**
 * A digest of all that pages and host say to each other: a program opens only pages that were built with the
 * same. Often a field keeps its name and gets another meaning, and only its comment tells. So that counts, too.
 * @param {string} root
 */
export function contractOf(root) {
  const texts = ['bridge', 'shared/records'].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter((path) => /(?<!\.test)\.ts$/.test(path))
      // On Windows, Git ends lines in another way.
      .map((path) => readFileSync(join(root, folder, path), 'utf8').replace(/\s+/g, '')),
  );
  return createHash('sha256').update(texts.sort().join()).digest('hex');
}

/**
 * Gathers the program as it is installed, without its source: `app`, and beside it the agent program.
 * @param {string} root
 * @param {string} folder
 * @param {object} [options]
 * @param {readonly [platform: string, arch: string]} [options.target]
 * @param {readonly string[]} [options.keys] the public keys of those whose pages it opens
 * @param {Readonly<Record<string, string>>} [options.addresses] where its service is
 */
export async function gather(root, folder, options = {}) {
  const { target = [process.platform, process.arch], keys = [], addresses = {} } = options;
  const app = join(folder, 'app');
  rmSync(folder, { recursive: true, force: true });
  const { name, version, description, type, main, dependencies } = JSON.parse(
    readFileSync(join(root, 'package.json'), 'utf8'),
  );
  await gatherPages(root, join(app, 'dist'));
  cpSync(join(root, 'skills'), join(app, 'skills'), { recursive: true });
  await bundleHost(root, join(app, 'out'), {
    external: ['electron', ...LOADED],
    minify: true,
    define: {
      GATHERED_ADDRESSES: JSON.stringify(addresses),
      GATHERED_PAGES: JSON.stringify({ keys, contract: contractOf(root), builtAt: Date.now() }),
    },
    // Some packages are written for Node's older way of loading others.
    banner: {
      js: "import { createRequire as ownRequire } from 'node:module'; const require = ownRequire(import.meta.url);",
    },
  });
  const installed = (/** @type {string} */ loaded) =>
    JSON.parse(readFileSync(join(root, 'node_modules', loaded, 'package.json'), 'utf8')).version;
  const loaded = Object.fromEntries(LOADED.map((each) => [each, installed(each)]));
  writeFileSync(
    join(app, 'package.json'),
    JSON.stringify({ name, version, description, type, main, dependencies: loaded }, null, 2),
  );
  const [platform, arch] = target;
  const machine = [`--os=${platform}`, `--cpu=${arch}`];
  await run('npm', ['install', '--omit=dev', ...machine, ...quiet], { cwd: app });
  const packages = join(app, 'node_modules');
  for (const path of readdirSync(packages, { recursive: true, encoding: 'utf8' })) {
    if (FOR_DEVELOPERS.test(path)) rmSync(join(packages, path));
  }

  const isThisMachine = platform === process.platform && arch === process.arch;
  const fetched = join(folder, 'fetched');
  const program = isThisMachine
    ? programPackage()
    : await fetchProgram(dependencies['@openai/codex'], fetched, target);
  cpSync(program, join(folder, 'codex'), {
    recursive: true,
    filter: (path) => !UNUSED.test(path),
  });
  rmSync(fetched, { recursive: true, force: true });
}
