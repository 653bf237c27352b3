import { spawn } from 'node:child_process';

/**
 * Asks a program with windows to end, as their author would, so that its last writes reach the disk. On
 * Windows a signal would kill it.
 * @param {Pick<import('node:child_process').ChildProcess, 'kill' | 'pid'>} program
 * @param {string} [platform]
 * @param {(command: string, args: string[], options: object) => unknown} [start]
 */
export function askToEnd(program, platform = process.platform, start = spawn) {
  if (platform !== 'win32') program.kill('SIGTERM');
  else start('taskkill', ['/PID', `${program.pid}`], { stdio: 'ignore', windowsHide: true });
}
