const MIB = 1024 * 1024;

export const PACKAGE_LIMITS = {
  /** An archive, as it lies on the disk. */
  zip: 50 * MIB,
  /** All files of a package together. */
  total: 200 * MIB,
  file: 20 * MIB,
  /** The text that the agent follows. */
  entry: MIB,
  /** Files of a package. With their folders there may be twice as many entries. */
  count: 2000,
  /** Names in one path. */
  depth: 20,
  /** Characters of the text that the agent follows. */
  prompt: 80_000,
};

const ignored = new Set(['.git', '.svn', 'node_modules', '__MACOSX', '.DS_Store']);

/** What belongs to the author's tools and systems, not to the skill. */
export const excluded = (path: string): boolean =>
  path.split('/').some((name) => ignored.has(name));

const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

const isSafeName = (name: string) =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no system takes these in a name.
  name !== '' && !/[<>:"|?*\\\x00-\x1f]|[. ]$/.test(name) && !DEVICE.test(name);

/** The path, when it stays inside its package on every system. */
export function safePackagePath(path: string): string {
  const names = path.split('/');
  if (names.length > PACKAGE_LIMITS.depth || !names.every(isSafeName)) {
    throw new Error(`包内路径不安全或不兼容 Windows：${path}`);
  }
  return path;
}

const SECRET = /^\.env$|^\.env\..*(?<!\.example)$|\.(?:pem|p12|p8|key)$|^id_(?:rsa|ed25519)$/i;

/** A package is handed on, and with it what its author forgot inside. */
export function assertResource(path: string): void {
  if (SECRET.test(path.slice(path.lastIndexOf('/') + 1))) {
    throw new Error(`请移除环境配置或私钥文件后重试：${path}`);
  }
}

export interface PackageBudget {
  /** Counts a file or folder; `refusal` says what there is too much of. */
  entry(refusal: string): void;
  file(path: string, size: number): void;
  bytes(count: number): void;
}

/** What one package may take up, counted while it is read. */
export function budget(): PackageBudget {
  const keys = new Set<string>();
  let entries = 0;
  let total = 0;
  return {
    entry(refusal) {
      entries += 1;
      if (entries > 2 * PACKAGE_LIMITS.count) throw new Error(refusal);
    },
    file(path, size) {
      assertResource(safePackagePath(path));
      // Some disks hold names apart that are one name on others.
      const key = path.normalize('NFC').toLowerCase();
      if (keys.has(key)) throw new Error(`重复或大小写冲突的文件：${path}`);
      keys.add(key);
      if (keys.size > PACKAGE_LIMITS.count || size > PACKAGE_LIMITS.file) {
        throw new Error(`文件数量或单文件体积超限：${path}`);
      }
    },
    bytes(count) {
      total += count;
      if (total > PACKAGE_LIMITS.total) throw new Error('技能展开后的总体积超过 200 MiB。');
    },
  };
}
