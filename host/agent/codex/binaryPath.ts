import { dirname, join } from 'node:path';
import { isDev, resourcesFolder } from '../../paths';
import { programPackage } from './programPackage.mjs';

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

/** Fails in development when the package for this machine is not installed. */
export const codexBinaryPath = (): string =>
  binaryIn(isDev ? programPackage() : join(resourcesFolder(), 'codex'));

/** The folder of the tools that come with the agent program, its search among them. */
export const toolsOf = (binaryPath: string): string =>
  join(dirname(dirname(binaryPath)), 'codex-path');
