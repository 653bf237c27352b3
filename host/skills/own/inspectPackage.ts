import { lstat } from 'node:fs/promises';
import type { JsonRecord } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import { type PackageFiles, readPackageFiles, readPackageText } from './packageContent';
import { metadataRecord, splitPackageHead } from './packageHead';
import { PACKAGE_LIMITS, safePackagePath } from './packageRules';
import { checkRequirements, type Requirements, readRequirements } from './requirements';
import { missingResources } from './resourceLinks';

const MAX_TAGS = 30;
const VERSION = /^\d+\.\d+\.\d+(?:-[\w.-]+)?$/;
const FIRST_VERSION = '1.0.0';

/** Fields that other programs act upon. */
const ONLY_METADATA = ['allowed-tools', 'model', 'mcp', 'plugins', 'permissions'];

function textField(value: unknown, label: string, maxLength: number): string {
  const text = value ?? '';
  if (typeof text !== 'string' || text.length > maxLength) {
    throw new Error(`${label}格式无效或过长。`);
  }
  return text.trim();
}

/** Several skills in one folder: those that only show how a skill looks count as resources. */
function checkOnlySkill(files: PackageFiles): void {
  const paths = new Set(files.map(({ path }) => path));
  const isSkill = (path: string) =>
    path.endsWith('/SKILL.md') &&
    !/^(?:references|templates|assets|scripts)\//.test(path) &&
    paths.has(path.replace(/SKILL\.md$/, 'skill.json'));
  if (files.some(({ path }) => isSkill(path))) {
    throw new Error('检测到多个技能，请分别导入单个技能目录。');
  }
}

async function readManifest(root: string, files: PackageFiles): Promise<JsonRecord> {
  if (!files.some(({ path }) => path === 'skill.json')) return {};
  const text = await readPackageText(root, 'skill.json');
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (cause) {
    throw new Error(`skill.json 格式无效：${messageOf(cause)}`, { cause });
  }
  return metadataRecord(value);
}

async function readEntry(root: string, manifest: JsonRecord, files: PackageFiles) {
  const entry = safePackagePath(textField(manifest.entry, '入口', 250) || 'SKILL.md');
  if (!/\.md$/i.test(entry)) throw new Error('技能入口必须是 Markdown 文件。');
  const file = files.find(({ path }) => path === entry);
  if (!file || file.size > PACKAGE_LIMITS.entry) throw new Error('入口不存在或超过 1 MiB。');
  const text = await readPackageText(root, entry);
  if (text.length > PACKAGE_LIMITS.prompt) {
    throw new Error('入口超过 80,000 字符加载上限，请将详细资料移入 references/。');
  }
  const { head, body } = splitPackageHead(text);
  if (!body.trim()) throw new Error('技能入口正文不能为空。');
  return { entry, text, head, body };
}

function readTags(value: unknown): string[] {
  const tags = value ?? [];
  if (!Array.isArray(tags) || tags.length > MAX_TAGS) {
    throw new Error('tags 必须为最多 30 项的字符串数组。');
  }
  return [...new Set(tags.map((tag) => textField(tag, '标签', 50)))].filter(Boolean);
}

function readVersion(value: unknown, warnings: string[]): string {
  const version = textField(value, '版本', 100);
  if (VERSION.test(version)) return version;
  if (version) {
    warnings.push(`原版本 ${version} 保留作说明，内部初始版本采用 ${FIRST_VERSION}。`);
  }
  return FIRST_VERSION;
}

/** What a package says of itself, whatever machine it lies on. */
export interface PackageReading {
  readonly facts: Omit<SkillPackageInspection, 'availability'>;
  readonly needs: Requirements;
}

/** Reads a skill's folder under the strict rules for what comes from outside; the first fault ends it. */
export async function readSkillPackage(root: string): Promise<PackageReading> {
  const stats = await lstat(root);
  if (!stats.isDirectory()) throw new Error('技能根目录必须是普通目录。');
  const { files, digest } = await readPackageFiles(root);
  checkOnlySkill(files);
  const manifest = await readManifest(root, files);
  const { entry, text, head, body } = await readEntry(root, manifest, files);

  const warnings: string[] = [];
  const name = textField(manifest.displayName ?? head.name ?? manifest.id, '名称', 100);
  const description = textField(manifest.description ?? head.description, '描述', 2000);
  for (const [first, second] of [
    [manifest.displayName, head.name],
    [manifest.description, head.description],
  ]) {
    if (first && second && first !== second) {
      warnings.push('skill.json 与 frontmatter 存在不同值，采用 skill.json。');
    }
  }
  const tags = readTags(manifest.tags ?? head.tags);
  const version = readVersion(manifest.version ?? head.version, warnings);
  for (const field of ONLY_METADATA) {
    if (head[field] || manifest[field]) {
      warnings.push(`${field} 仅保留为元数据，不会修改运行权限或配置。`);
    }
  }
  for (const target of missingResources(body, entry, files)) {
    warnings.push(`引用文件缺失：${target}；单文件导入请改选完整技能文件夹。`);
  }
  const declared = readRequirements(manifest.dependencies ?? head.dependencies, files);
  for (const key of declared.unknown) warnings.push(`依赖声明 ${key} 尚未验证，请核对兼容性。`);
  return {
    facts: {
      name,
      description,
      version,
      tags,
      entry,
      text,
      files,
      digest,
      warnings,
      externalId: textField(manifest.id ?? head.name, '外部 ID', 200),
      author: textField(manifest.author ?? head.author, '作者', 200),
      license: textField(manifest.license ?? head.license, '许可证', 200),
    },
    needs: declared.needs,
  };
}

const SCRIPTS = '包含脚本：未执行验证；依赖声明未必完整，使用时遵循客户端工具权限。';

/** Adds what can change from one hour to the next: the tools and settings of this machine. */
export async function judgePackage({
  facts,
  needs,
}: PackageReading): Promise<SkillPackageInspection> {
  const { availability, warnings } = await checkRequirements(needs);
  const hasScripts = facts.files.some(({ path }) => path.startsWith('scripts/'));
  return {
    ...facts,
    availability,
    warnings: [...facts.warnings, ...warnings, ...(hasScripts ? [SCRIPTS] : [])],
  };
}

/** Everything that there is to know of a package before it is used. Nothing in it is run or changed. */
export const inspectSkillPackage = async (root: string): Promise<SkillPackageInspection> =>
  judgePackage(await readSkillPackage(root));
