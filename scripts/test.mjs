// The one command to a tested checkout: `npm test`. Arguments choose test files by name; `--quick`
// leaves out the tests that open windows.
import { mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './packages.mjs';
import { run } from './run.mjs';
import { readReport } from './testReport.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const isQuick = process.argv.includes('--quick');
const chosen = process.argv.slice(2).filter((arg) => arg !== '--quick');
const reports = mkdtempSync(join(tmpdir(), 'inkloom-report-'));

/** @param {string} name */
const tool = (name) => join(root, 'node_modules', '.bin', name);

/**
 * Runs a check whose words matter only when it fails: then they stand at the end.
 * @param {string} name
 * @param {string} program
 * @param {readonly string[]} args
 */
async function runCheck(name, program, args) {
  const file = join(reports, name);
  const output = openSync(file, 'w');
  try {
    await run(program, args, { cwd: root, stdio: ['ignore', output, output] });
    return { passed: 0, failures: [] };
  } catch {
    return { passed: 0, failures: [`${name}\n${readFileSync(file, 'utf8').trim()}`] };
  }
}

/**
 * Runs the tests of one kind and answers what became of them.
 * @param {'unit' | 'window'} project
 */
async function runTests(project, env = {}) {
  const file = join(reports, project);
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${file}`];
  const args = ['run', '--project', project, '--passWithNoTests', ...reporters, ...chosen];
  const end = await run(tool('vitest'), args, { cwd: root, env: { ...process.env, ...env } }).catch(
    (error) => error,
  );
  const { passed, failures } = readReport(file, root);
  // Such as an error that no test was there to catch.
  const isUnexplained = end instanceof Error && failures.length === 0;
  return { passed, failures: isUnexplained ? [`${project}：测试之外出错，详见上文`] : failures };
}

async function test() {
  await ensurePackages(root);
  const [shell] = await Promise.all([findDesktopShell(root), build(root)]);
  const checks =
    chosen.length > 0
      ? []
      : [
          runCheck('biome', tool('biome'), ['ci', '--colors=off']),
          runCheck('tsc', tool('tsc'), ['--noEmit', '--pretty', 'false', '-p', '.']),
          runCheck('contrast', process.execPath, [join('pages', 'styles', 'check-contrast.mjs')]),
        ];
  const results = await Promise.all([...checks, runTests('unit')]);
  if (shell.kind === 'browser' && !isQuick) {
    results.push(await runTests('window', { INKLOOM_BROWSER: shell.program }));
  }
  const failures = results.flatMap((result) => result.failures);
  const passed = results.reduce((sum, result) => sum + result.passed, 0);
  for (const failure of failures) console.log(`✗ ${failure}`);
  console.log(`${passed} passed, ${failures.length} failed`);
  return failures.length === 0;
}

const isGreen = await test().finally(() => rmSync(reports, { recursive: true, force: true }));
process.exit(isGreen ? 0 : 1);
