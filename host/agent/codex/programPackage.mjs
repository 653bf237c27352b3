// Plain JavaScript: the build needs it before anything is built.
import { createRequire } from 'node:module';
import { dirname } from 'node:path';

/**
 * The folder of the agent program's package for this machine, which is a dependency of the program's
 * own package and not of ours. Fails when it is not installed.
 */
export function programPackage() {
  const program = createRequire(import.meta.url).resolve('@openai/codex/package.json');
  const name = `@openai/codex-${process.platform}-${process.arch}/package.json`;
  return dirname(createRequire(program).resolve(name));
}
