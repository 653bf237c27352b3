import { spawn } from 'node:child_process';

/**
 * Runs a program to its end and fails when it fails.
 * @param {string} program
 * @param {readonly string[]} args
 * @param {import('node:child_process').SpawnOptions} [options]
 * @returns {Promise<void>}
 */
export const run = (program, args, options = {}) =>
  new Promise((done, fail) => {
    // On Windows, npm and its kind are scripts that only a command shell starts.
    const isScript = process.platform === 'win32' && !program.endsWith('.exe');
    /** @param {string} text */
    const asWord = (text) => (isScript ? `"${text}"` : text);
    const child = spawn(asWord(program), args.map(asWord), {
      stdio: 'inherit',
      shell: isScript,
      ...options,
    });
    child.once('error', fail);
    child.once('exit', (code, signal) =>
      code === 0
        ? done()
        : fail(new Error(`${program} ${args.join(' ')} 失败（${code ?? signal}）`)),
    );
  });
