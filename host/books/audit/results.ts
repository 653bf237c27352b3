import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inOneWriting } from '../../../lib/archive/oneWriting';
import { isRecord, listOf, rawTextOf } from '../../../shared/jsonValues';
import type { AuditFinding } from '../../../shared/records/deconstructionAudit';
import { fileExists } from '../../disk/existence';
import { readJsonFile } from '../../disk/jsonFiles';
import { type BatchCompletionFlag, readBatchFlags } from '../batchFlags';
import { isHiddenName } from '../library';
import { walkDir } from '../walkDir';
import { normalPath } from './markdown';

export const MANIFEST_FILE = '_meta/templates.json';

/** What the agent says that it has written, and what it has left open. */
export interface OutputManifest {
  readonly fields: Readonly<Record<string, unknown>>;
  readonly templates: readonly {
    readonly targetFile: string;
    readonly status: unknown;
    /** Whether there is such a file or folder. */
    readonly isThere: boolean;
  }[];
  readonly gaps: readonly {
    readonly targetFile: string;
    readonly kind: string;
    readonly section: string;
  }[];
}

/** The results of a run, read once for all checks. */
export interface Results {
  /** By character code, each relative to the folder. */
  readonly files: readonly string[];
  /** The text of every Markdown file that can be read, in simplified characters as the templates are. */
  readonly texts: ReadonlyMap<string, string>;
  readonly flags: readonly BatchCompletionFlag[];
  /** What the agent has noted of the batches, in the order of their names. */
  readonly archives: readonly string[];
  readonly manifest?: OutputManifest;
}

export type Findings = {
  readonly inspected: number;
  readonly findings: readonly Omit<AuditFinding, 'check'>[];
};

const NON_ARTIFACT_DIRS: ReadonlySet<string> = new Set(['_temp', '_meta']);

async function readManifest(folder: string): Promise<OutputManifest | undefined> {
  const value = await readJsonFile(join(folder, MANIFEST_FILE));
  if (!isRecord(value)) return undefined;
  const templates = listOf(value.templates)
    .filter(isRecord)
    .map(async (template) => {
      const targetFile = normalPath(rawTextOf(template.targetFile));
      const isThere = await fileExists(join(folder, targetFile));
      return { targetFile, status: template.status, isThere };
    });
  return {
    fields: value,
    templates: await Promise.all(templates),
    gaps: listOf(value.gaps)
      .filter(isRecord)
      .map(({ targetFile, kind, section }) => ({
        // Texts name it, and are read so.
        targetFile: inOneWriting(normalPath(rawTextOf(targetFile))),
        kind: rawTextOf(kind).trim(),
        section: rawTextOf(section).trim(),
      })),
  };
}

async function readTexts(folder: string, paths: readonly string[]): Promise<Map<string, string>> {
  const texts = new Map<string, string>();
  for (const path of paths.filter((name) => name.endsWith('.md'))) {
    const text = await readFile(join(folder, path), 'utf8').catch(() => undefined);
    if (text !== undefined) texts.set(path, inOneWriting(text.replaceAll('\r\n', '\n')));
  }
  return texts;
}

const filesIn = async (folder: string, skipped?: ReadonlySet<string>): Promise<string[]> =>
  (await walkDir(folder, skipped))
    .filter(({ path, isFolder }) => !isFolder && !path.split('/').slice(0, -1).some(isHiddenName))
    .map(({ path }) => path)
    .sort();

export async function readResults(folder: string): Promise<Results> {
  const files = await filesIn(folder, NON_ARTIFACT_DIRS);
  const batches = join(folder, '_temp', 'batches');
  const [texts, archives, flags, manifest] = await Promise.all([
    readTexts(folder, files),
    readTexts(batches, await filesIn(batches)),
    readBatchFlags(folder),
    readManifest(folder),
  ]);
  return { files, texts, archives: [...archives.values()], flags, manifest };
}
