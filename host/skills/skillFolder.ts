import { readdir } from 'node:fs/promises';
import { basename, join, win32 } from 'node:path';
import { isRecord, uniqueTextsOf } from '../../shared/jsonValues';
import { fileExists } from '../disk/existence';
import { readJsonFile } from '../disk/jsonFiles';
import { readPlainFile } from '../disk/plainFile';

/** `remote`: from the maker's registry, for one project; `user`: brought along or drafted by the author. */
export type SkillSource = 'builtin' | 'remote' | 'local' | 'community' | 'user';

/** How a skill presents itself, installed or on offer. */
export interface SkillPresentation {
  readonly id: string;
  readonly displayName?: string;
  readonly summary?: string;
  readonly description?: string;
  readonly tags: readonly string[];
  readonly featured?: number;
  readonly hidden?: boolean;
}

export interface SkillManifest extends SkillPresentation {
  readonly version: string;
  /** The Markdown file with the instructions, relative to the skill's folder. */
  readonly entry: string;
  /** Further names under which the skill answers. */
  readonly slashCommands: readonly string[];
}

export interface ResolvedSkill {
  readonly name: string;
  readonly rootPath: string;
  readonly entryPath: string;
  readonly manifest: SkillManifest;
  readonly source: SkillSource;
}

const ENTRY = 'SKILL.md';
const NO_VERSION = '0.0.0';

/** The simple "key: value" lines between two lines of dashes at the very start of a text. */
export function parseSkillFrontmatter(text: string): Readonly<Record<string, string>> {
  const block = /^---\n([\s\S]*?)^---/m.exec(text);
  if (block?.index !== 0) return {};
  const entries = (block[1] ?? '').split('\n').flatMap((line) => {
    const colon = line.indexOf(':');
    if (colon < 1) return [];
    const value = line.slice(colon + 1).trim();
    return [[line.slice(0, colon).trim(), value.replace(/^"/, '').replace(/"$/, '')] as const];
  });
  return Object.fromEntries(entries);
}

const stringOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

export const positiveWhole = (value: unknown) => {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return Number.isInteger(number) && Number(number) > 0 ? Number(number) : undefined;
};

function fromManifestFile(value: unknown): SkillManifest | undefined {
  if (!isRecord(value)) return undefined;
  const id = stringOf(value.id);
  if (!id) return undefined;
  return {
    id,
    version: stringOf(value.version) ?? NO_VERSION,
    displayName: stringOf(value.displayName),
    summary: stringOf(value.summary),
    description: stringOf(value.description),
    entry: stringOf(value.entry) ?? ENTRY,
    tags: uniqueTextsOf(value.tags),
    featured: positiveWhole(value.featured),
    hidden: value.hidden === true || undefined,
    slashCommands: isRecord(value.activation) ? uniqueTextsOf(value.activation.slashCommands) : [],
  };
}

/** `skill.json`, or the head of `SKILL.md` where that file is missing or names no id. */
export async function readSkillManifest(
  folder: string,
  fallbackId: string,
): Promise<SkillManifest | undefined> {
  const manifest = fromManifestFile(await readJsonFile(join(folder, 'skill.json')));
  if (manifest) return manifest;
  const text = (await readPlainFile(join(folder, ENTRY)).catch(() => undefined))?.toString();
  if (text === undefined) return undefined;
  const head = parseSkillFrontmatter(text);
  const id = head.name || fallbackId;
  return {
    id,
    version: NO_VERSION,
    displayName: id,
    summary: head.summary,
    description: head.description,
    entry: ENTRY,
    tags: [],
    featured: positiveWhole(head.featured),
    hidden: head.hidden === 'true' || undefined,
    slashCommands: [],
  };
}

/** A skill may not name a file outside its own folder as its instructions. */
export const isInsideSkill = (entry: string): boolean =>
  !win32.isAbsolute(entry) && !/\\|^[A-Za-z]:/.test(entry) && !entry.split('/').includes('..');

export async function readSkillFromDirectory(
  rootPath: string,
  fallbackId: string,
  source: SkillSource,
): Promise<ResolvedSkill | undefined> {
  const manifest = await readSkillManifest(rootPath, fallbackId);
  if (!manifest || !isInsideSkill(manifest.entry)) return undefined;
  const entryPath = join(rootPath, manifest.entry);
  if (!(await fileExists(entryPath))) return undefined;
  const name = manifest.displayName || manifest.id || basename(rootPath);
  return { name, rootPath, entryPath, manifest, source };
}

/** The skills directly below a folder; a folder that is not there has none. */
export async function collectSkillsFromRoot(
  root: string,
  source: SkillSource,
): Promise<ResolvedSkill[]> {
  const names = await readdir(root).catch(() => []);
  const skills = await Promise.all(
    names.map((name) => readSkillFromDirectory(join(root, name), name, source)),
  );
  return skills.filter((skill) => skill !== undefined);
}
