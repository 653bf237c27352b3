import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';

/**
 * @typedef {{ status: string, fullName: string, failureMessages: string[] }} Test
 * @typedef {{ name: string, status: string, message: string, assertionResults: Test[] }} TestFile
 */

/** @param {string} message */
const firstLine = (message) => stripVTControlCharacters(message).trim().split('\n', 1)[0] ?? '';

/**
 * What failed in a file, each in two lines: the place and the name, then the reason.
 * @param {TestFile} file
 * @param {string} root
 */
function failuresIn({ name, status, message, assertionResults }, root) {
  const path = relative(root, name);
  const failures = assertionResults
    .filter((test) => test.status === 'failed')
    .map(({ fullName, failureMessages: [reason = ''] }) => {
      const line = reason.split(`${path}:`)[1]?.match(/^\d+/)?.[0];
      return `${path}${line ? `:${line}` : ''} ${fullName.trim()}\n    ${firstLine(reason)}`;
    });
  // Its tests never began, or what they left could not be cleared away.
  if (status === 'failed' && failures.length === 0) return [`${path}\n    ${firstLine(message)}`];
  return failures;
}

/**
 * Reads what the test runner wrote about its run.
 * @param {string} file
 * @param {string} root
 * @returns {{ passed: number, failures: readonly string[], files: readonly string[] }}
 */
export function readReport(file, root) {
  try {
    const { numPassedTests, testResults } = JSON.parse(readFileSync(file, 'utf8'));
    const failures = testResults.flatMap((/** @type {TestFile} */ tests) =>
      failuresIn(tests, root),
    );
    const files = testResults.map((/** @type {TestFile} */ { name }) => relative(root, name));
    return { passed: numPassedTests, failures, files };
  } catch {
    return { passed: 0, failures: [], files: [] };
  }
}
