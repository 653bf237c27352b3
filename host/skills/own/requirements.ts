import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import type { PackageFiles } from './packageContent';
import { metadataRecord } from './packageHead';
import { safePackagePath } from './packageRules';

const CHECKED = ['platforms', 'commands', 'env'] as const;
const MAX_ITEMS = 30;
const WORD = /^[A-Za-z\d_.-]+$/;

/** What a skill needs of the machine. */
export type Requirements = Readonly<Record<(typeof CHECKED)[number], readonly string[]>>;

function wordsOf(dependencies: JsonRecord, field: string): readonly string[] {
  const words = dependencies[field] ?? [];
  const isValid =
    Array.isArray(words) &&
    words.length <= MAX_ITEMS &&
    words.every((word) => typeof word === 'string' && WORD.test(word));
  if (!isValid) throw new Error(`dependencies.${field} 格式无效。`);
  return words;
}

function checkFiles(declared: unknown, files: PackageFiles): void {
  const isThere = (item: unknown) =>
    typeof item === 'string' && files.some(({ path }) => path === safePackagePath(item));
  if (!Array.isArray(declared) || !declared.every(isThere)) {
    throw new Error('dependencies.files 声明了缺失文件。');
  }
}

/** Reads what a package says that it depends on; `unknown` names what nobody here can check. */
export function readRequirements(
  value: unknown,
  files: PackageFiles,
): { readonly needs: Requirements; readonly unknown: readonly string[] } {
  const dependencies = metadataRecord(value ?? {});
  checkFiles(dependencies.files ?? [], files);
  const [platforms = [], commands = [], env = []] = CHECKED.map((field) =>
    wordsOf(dependencies, field),
  );
  const known: readonly string[] = [...CHECKED, 'files'];
  return {
    needs: { platforms, commands, env },
    unknown: Object.keys(dependencies).filter((key) => !known.includes(key)),
  };
}

const suffixes = process.platform === 'win32' ? ['', '.exe', '.cmd', '.bat'] : [''];

async function isInstalled(command: string): Promise<boolean> {
  // That one the workbench brings along, for every command of the agent.
  if (command === 'node') return true;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  const places = folders.flatMap((folder) => suffixes.map((end) => join(folder, command + end)));
  return Promise.any(places.map((place) => access(place, constants.X_OK))).then(
    () => true,
    () => false,
  );
}

/** Whether a skill can work on this machine now, and what it lacks. */
export async function checkRequirements({
  platforms,
  commands,
  env,
}: Requirements): Promise<Pick<SkillPackageInspection, 'availability' | 'warnings'>> {
  const isForeign = platforms.length > 0 && !platforms.includes(process.platform);
  const found = await Promise.all(commands.map(isInstalled));
  const missing = [
    ...commands.filter((_command, index) => !found[index]).map((name) => `缺少工具：${name}`),
    ...env.filter((name) => !process.env[name]).map((name) => `缺少环境变量：${name}`),
  ];
  const setup = missing.length > 0 ? 'needs-setup' : 'ready';
  return {
    availability: isForeign ? 'incompatible' : setup,
    warnings: [...(isForeign ? [`仅支持平台：${platforms.join('、')}`] : []), ...missing],
  };
}
