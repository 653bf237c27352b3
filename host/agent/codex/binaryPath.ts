import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { isDev } from '../../paths';

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'apple-darwin',
  win32: 'pc-windows-msvc',
};

/** The agent program for a machine, below the folder that holds all that ships with it. */
export function binaryIn(root: string, platform = process.platform, arch = process.arch): string {
  const processor = arch === 'arm64' ? 'aarch64' : 'x86_64';
  const triple = `${processor}-${SYSTEMS[platform] ?? 'unknown-linux-musl'}`;
  return join(root, 'vendor', triple, 'bin', platform === 'win32' ? 'codex.exe' : 'codex');
}

/** The package for this machine is a dependency of the program's own package, not of ours. */
function packageFolder(): string {
  const program = createRequire(import.meta.url).resolve('@openai/codex/package.json');
  const name = `@openai/codex-${process.platform}-${process.arch}/package.json`;
  return dirname(createRequire(program).resolve(name));
}

/** Fails in development when the package for this machine is not installed. */
export const codexBinaryPath = (): string =>
  binaryIn(
    isDev
      ? packageFolder()
      : join((process as { resourcesPath?: string }).resourcesPath ?? '', 'codex'),
  );
