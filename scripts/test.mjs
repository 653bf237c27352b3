// The one command to a tested checkout: `npm test`. Arguments choose test files by name; `--quick`
// leaves out the tests that open windows.
import { mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { run } from './run.mjs';
import { readReport } from './testReport.mjs';

const root = dirname(import.meta.dirname);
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
  const { passed, failures, files } = readReport(file, root);
  // Such as an error that no test was there to catch.
  const isUnexplained = end instanceof Error && failures.length === 0;
  const reasons = isUnexplained ? [`${project}：测试之外出错，详见上文`] : failures;
  return { passed, failures: reasons, files };
}

/**
 * The chosen names that no file bears: a typing error must not look like a success.
 * @param {readonly string[]} files
 */
function findMistyped(files) {
  // Behind the first option may stand what the test runner is to look for.
  const end = chosen.findIndex((arg) => arg.startsWith('-'));
  const names = end < 0 ? chosen : chosen.slice(0, end);
  return names.filter((name) => {
    const path = relative(root, name).toLowerCase();
    return !files.some((file) => file.toLowerCase().includes(path));
  });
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
  const files = results.flatMap((result) => ('files' in result ? result.files : []));
  failures.push(...findMistyped(files).map((name) => `${name}：没有运行这样的测试文件`));
  if (passed + failures.length === 0) failures.push('没有运行任何测试');
  for (const failure of failures) console.log(`✗ ${failure}`);
  if (shell.kind === 'electron' && !isQuick) {
    console.log('窗口测试没有运行：它们需要 Linux 上的 Chromium，而这里是 Electron。');
  }
  console.log(`${passed} passed, ${failures.length} failed`);
  return failures.length === 0;
}

const isGreen = await test().finally(() => rmSync(reports, { recursive: true, force: true }));
process.exit(isGreen ? 0 : 1);
