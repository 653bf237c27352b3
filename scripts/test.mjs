// The one command to a tested checkout: `npm test`. Arguments choose test files by name; `--quick`
// leaves out the tests that open windows.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './packages.mjs';
import { run } from './run.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const isQuick = process.argv.includes('--quick');
const chosen = process.argv.slice(2).filter((arg) => arg !== '--quick');
const reports = mkdtempSync(join(tmpdir(), 'inkloom-report-'));

/**
 * @param {string} tool
 * @param {readonly string[]} args
 * @param {NodeJS.ProcessEnv} [env]
 */
const runTool = (tool, args, env) =>
  run(join(root, 'node_modules', '.bin', tool), args, {
    cwd: root,
    env: { ...process.env, ...env },
  });

/** @param {'unit' | 'window'} project */
const runTests = (project, env = {}) =>
  runTool(
    'vitest',
    [
      'run',
      '--project',
      project,
      '--passWithNoTests',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${join(reports, project)}`,
      ...chosen,
    ],
    env,
  );

/** @param {string} project */
const countsOf = (project) => {
  try {
    return JSON.parse(readFileSync(join(reports, project), 'utf8'));
  } catch {
    return { numPassedTests: 0, numFailedTests: 0 };
  }
};

async function test() {
  await ensurePackages(root);
  const [shell] = await Promise.all([findDesktopShell(root), build(root)]);
  const isChosen = chosen.length > 0;
  const checks = [
    ...(isChosen
      ? []
      : [
          runTool('biome', ['ci', '--colors=off']),
          runTool('tsc', ['--noEmit', '-p', '.']),
          run(process.execPath, [join(root, 'pages', 'styles', 'check-contrast.mjs')]),
        ]),
    runTests('unit'),
  ];
  const failures = (await Promise.allSettled(checks)).filter(
    (check) => check.status === 'rejected',
  );
  if (shell.kind === 'browser' && !isQuick) {
    await runTests('window', { INKLOOM_BROWSER: shell.program }).catch((reason) =>
      failures.push({ status: 'rejected', reason }),
    );
  }
  const counts = ['unit', 'window'].map(countsOf);
  const sum = (/** @type {string} */ field) =>
    counts.reduce((total, report) => total + report[field], 0);
  for (const { reason } of failures) console.error(reason.message);
  console.log(`${sum('numPassedTests')} passed, ${sum('numFailedTests')} failed`);
  return failures.length === 0;
}

const isGreen = await test().finally(() => rmSync(reports, { recursive: true, force: true }));
process.exit(isGreen ? 0 : 1);
