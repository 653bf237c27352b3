import { chapterFiles, chapterOrder, readChapterName } from '../../../lib/chapterFiles';
import { manuscriptSourcePath } from '../../../lib/manuscript';
import { inOrderOfNumerals } from '../../../lib/numerals';
import { mapWithConcurrency } from '../../../shared/concurrency';
import {
  DRAMA_ROLE_ORDER,
  type DramaRoleConfig,
  resolveDramaRoles,
} from '../../../shared/dramaRoles';
import { isFilledText, isRecord, listOf } from '../../../shared/jsonValues';
import { DEFAULT_DOMAIN_VIEW } from '../../../shared/pageViews';
import type { DomainProfile, ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { defaultSceneDefinition, findScenePage } from '../../../shared/scenes';
import { letOthersIn, mapInPieces } from '../../breathe';
import { isMissing } from '../../jsonFiles';
import { decodeDocument } from '../../workspace/documents';
import { readWorkFile, readWorkJson } from '../../workspace/workFiles';
import { NEW_PROJECT_DESCRIPTION, OPENED_FOLDER_DESCRIPTION } from '../placeholders';
import { readStateField } from '../stateFields';
import { buildProjectBinding, pageFolder } from './bindings';
import { withoutTitleMarks } from './bookTitle';
import { parseByFile } from './chapters';
import { parseByHeading } from './headings';
import { parseCharacters, parseDramaCharacters, uniteRoles } from './people';
import { toPlotVolumes } from './plotVolumes';
import { listProjectPaths } from './projectScan';
import { isMapOrHistoryRule, toWorldRules } from './worldRules';

export const DOMAIN_SCHEMA_VERSION = 1;

const STATE_DOCUMENT = '状态.md';
const STATE_FIELDS = [
  ['book_name', 'name'],
  ['one_line', 'oneLine'],
  ['genre', 'genre'],
] as const;

const READS_AT_ONCE = 8;

interface Document {
  readonly path: string;
  readonly text: string;
}

/** The documents of one project. Whoever builds on them can ask whether all could be read. */
interface Documents {
  readonly read: (path: string) => Promise<string>;
  readonly readFilled: (paths: readonly string[]) => Promise<Document[]>;
  readonly areComplete: () => boolean;
}

function documentsOf(root: string): Documents {
  let areComplete = true;
  const read = (path: string) =>
    readWorkFile(root, path).then(decodeDocument, (error) => {
      areComplete &&= isMissing(error);
      return '';
    });
  const readFilled = async (paths: readonly string[]) => {
    const texts = await mapWithConcurrency(paths, READS_AT_ONCE, read);
    return paths
      .map((path, index) => ({ path, text: texts[index] ?? '' }))
      .filter(({ text }) => isFilledText(text));
  };
  return { read, readFilled, areComplete: () => areComplete };
}

const isTextDocument = (path: string) => /\.(?:md|markdown|txt)$/i.test(path);

async function buildProfile(documents: Documents): Promise<DomainProfile | undefined> {
  const text = await documents.read(STATE_DOCUMENT);
  const found = STATE_FIELDS.flatMap(([key, member]) => {
    const value = readStateField(text, key);
    return value ? [{ key, member, value: withoutTitleMarks(value) }] : [];
  });
  if (found.length === 0) return undefined;
  return {
    ...Object.fromEntries(found.map(({ member, value }) => [member, value])),
    sources: found.map(({ key }) => ({ file: STATE_DOCUMENT, heading: key })),
  };
}

/** The documents of a page in its usual folder: what an author keeps elsewhere is for the agent to read. */
function pathsOfPage(paths: readonly string[], pageId: string): string[] {
  const page = findScenePage(defaultSceneDefinition(), pageId);
  const folder = page && pageFolder(page);
  return paths.filter((path) => path.startsWith(`${folder}/`) && isTextDocument(path));
}

async function buildManuscript(
  documents: Documents,
  paths: readonly string[],
): Promise<ProjectArchive['manuscript']> {
  await letOthersIn();
  const folder = manuscriptSourcePath(defaultSceneDefinition());
  const files = chapterFiles(pathsOfPage(paths, 'manuscript'), folder);
  const named = await mapInPieces(files, readChapterName);
  await letOthersIn();
  const chapters = chapterOrder(named);
  const last = chapters.at(-1);
  const text = last ? await documents.read(last.path) : '';
  await letOthersIn();
  return parseByFile(chapters, text);
}

/** The chapters alone, which change with nearly every run. */
export async function readChapters(root: string): Promise<ChapterScan> {
  const { paths, isComplete } = await listProjectPaths(root);
  const documents = documentsOf(root);
  const manuscript = await buildManuscript(documents, paths);
  return { manuscript, isComplete: isComplete && documents.areComplete() };
}

async function buildNovelArchive(
  documents: Documents,
  paths: readonly string[],
): Promise<ProjectArchive> {
  const pathsOf = (page: string) => pathsOfPage(paths, page);
  const headingsOf = ({ text, path }: Document) => parseByHeading(text, path);

  const profile = await buildProfile(documents);
  const rules = (await documents.readFilled(pathsOf('settings')))
    .flatMap((document) => toWorldRules(headingsOf(document)))
    .filter((rule) => !isMapOrHistoryRule(rule));
  const people = await documents.readFilled(pathsOf('characters'));
  const roles = uniteRoles(people.flatMap(({ text, path }) => parseCharacters(text, path)));
  const volumes = toPlotVolumes(
    (await documents.readFilled(inOrderOfNumerals(pathsOf('plot')))).flatMap(headingsOf),
  );
  const manuscript = await buildManuscript(documents, paths);
  return {
    ...(profile && { profile }),
    ...(rules.length > 0 && { settings: { rules } }),
    ...(roles.length > 0 && { characters: { roles } }),
    ...(volumes.length > 0 && { plot: { volumes } }),
    ...(manuscript && { manuscript }),
  };
}

/** The author's own choice of files for each role, in `.inkloom/drama.json`. */
export async function readDramaRoleConfig(root: string): Promise<DramaRoleConfig | undefined> {
  const config = await readWorkJson(root, '.inkloom/drama.json');
  const given = isRecord(config) && isRecord(config.roles) ? config.roles : {};
  const roles = DRAMA_ROLE_ORDER.flatMap((role) => {
    const patterns = listOf(given[role]).filter(isFilledText);
    return patterns.length > 0 ? [[role, patterns] as const] : [];
  });
  return roles.length > 0 ? Object.fromEntries(roles) : undefined;
}

async function buildDramaArchive(
  documents: Documents,
  paths: readonly string[],
  config: DramaRoleConfig | undefined,
): Promise<ProjectArchive> {
  const groups = resolveDramaRoles(
    paths.map((path) => ({ path })),
    config,
  );
  const ruleFiles = [groups.market, groups.benchmark, groups.story, groups.scenes].flat();
  const rules = (await documents.readFilled(ruleFiles.map(({ path }) => path))).flatMap(
    ({ text, path }) => toWorldRules(parseByHeading(text, path), { withMainDetail: true }),
  );
  const people = await documents.readFilled(groups.characters.map(({ path }) => path));
  const roles = uniteRoles(people.flatMap(({ text, path }) => parseDramaCharacters(text, path)));
  return {
    ...(rules.length > 0 && { settings: { rules } }),
    ...(roles.length > 0 && { characters: { roles } }),
  };
}

function dramaProfile({ name, description }: ProjectRecord): DomainProfile {
  const story = description.trim();
  const isWritten = story && ![NEW_PROJECT_DESCRIPTION, OPENED_FOLDER_DESCRIPTION].includes(story);
  return { name, ...(isWritten && { oneLine: story, storyLine: story }), genre: '短剧' };
}

export interface ChapterScan {
  readonly manuscript: ProjectArchive['manuscript'];
  readonly isComplete: boolean;
}

export interface Skeleton {
  readonly domain: ProjectDomain;
  /** False when a part of the project could not be read: then nothing may be missed in it. */
  readonly isComplete: boolean;
}

/** What the program can know of a work without a model, read from the author's documents. */
export async function buildProjectSiteBase(project: ProjectRecord): Promise<Skeleton> {
  const scene = defaultSceneDefinition(project.scene);
  const { paths, isComplete } = await listProjectPaths(project.folderPath);
  const documents = documentsOf(project.folderPath);
  const record = {
    schemaVersion: DOMAIN_SCHEMA_VERSION,
    template: scene.id,
    updatedAt: new Date().toISOString(),
    stale: false,
  };
  const build = async (): Promise<ProjectDomain> => {
    if (project.scene === 'short-drama') {
      const config = await readDramaRoleConfig(project.folderPath);
      const archive = await buildDramaArchive(documents, paths, config);
      return {
        ...record,
        archive: { profile: dramaProfile(project), ...archive },
        binding: { pages: {} },
        todos: [],
      };
    }
    return {
      ...record,
      archive: await buildNovelArchive(documents, paths),
      binding: buildProjectBinding(scene, paths),
      view: DEFAULT_DOMAIN_VIEW,
    };
  };
  const domain = await build();
  return { domain, isComplete: isComplete && documents.areComplete() };
}
