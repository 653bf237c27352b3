import { letOthersIn, mapInPieces } from '../../shared/breathe';
import { mapWithConcurrency } from '../../shared/concurrency';
import {
  type DramaRole,
  type DramaRoleConfig,
  resolveDramaRoles,
  roleNamed,
} from '../../shared/dramaRoles';
import { isFilledText, isRecord, parseJson } from '../../shared/jsonValues';
import { DEFAULT_DOMAIN_VIEW } from '../../shared/pageViews';
import type {
  DomainProfile,
  ProjectArchive,
  ProjectDomain,
  ToldThings,
} from '../../shared/records/archive';
import type { ProjectRecord } from '../../shared/records/project';
import {
  applySceneBinding,
  defaultSceneDefinition,
  findScenePage,
  type SceneDefinition,
} from '../../shared/scenes';
import { inOrderOfNumerals } from '../../shared/sorting';
import { chapterFiles, chapterOrder, readChapterName } from '../chapterFiles';
import { manuscriptSourcePath } from '../manuscript';
import { isStateDocument, readStateField } from '../stateFields';
import { withoutTitleMarks } from './bookTitle';
import { parseByFile } from './chapters';
import { buildProjectBinding, documentsOfPage, pageNamed } from './documentsOfPages';
import { type HeadingNode, parseNote } from './headings';
import { type PeopleDocument, parsePeople } from './people';
import { plainTitle } from './personNames';
import { toPlotVolumes, volumeNumber } from './plotVolumes';
import { isMapOrHistoryRule, toWorldRules, withOwnTitles } from './worldRules';

export const DOMAIN_SCHEMA_VERSION = 1;

const STATE_FIELDS = [
  ['book_name', 'name'],
  ['one_line', 'oneLine'],
  ['genre', 'genre'],
] as const;

const READS_AT_ONCE = 8;

/** The documents of a work, wherever it lies. */
export interface WorkDocuments {
  /** Ordered by code units. */
  readonly paths: readonly string[];
  /** Empty when there is no such document, or it cannot be read. */
  readonly read: (path: string) => Promise<string>;
}

interface Document {
  readonly path: string;
  readonly text: string;
}

async function readFilled(
  { read }: WorkDocuments,
  paths: readonly string[],
): Promise<readonly Document[]> {
  const texts = await mapWithConcurrency(paths, READS_AT_ONCE, read);
  return paths
    .map((path, index) => ({ path, text: texts[index] ?? '' }))
    .filter(({ text }) => isFilledText(text));
}

export const isTextDocument = (path: string) => /\.(?:md|markdown|txt)$/i.test(path);

async function buildProfile({ paths, read }: WorkDocuments): Promise<DomainProfile | undefined> {
  const file = paths.find(isStateDocument) ?? '';
  const text = file && (await read(file));
  const found = STATE_FIELDS.flatMap(([key, member]) => {
    const value = readStateField(text, key);
    return value ? [{ key, member, value: withoutTitleMarks(value) }] : [];
  });
  if (found.length === 0) return undefined;
  return {
    ...Object.fromEntries(found.map(({ member, value }) => [member, value])),
    sources: found.map(({ key }) => ({ file, heading: key })),
  };
}

/** The pages with the folders that this author uses: the archive tells of the same documents as they do. */
export function boundScene({ paths }: Pick<WorkDocuments, 'paths'>): SceneDefinition {
  const scene = defaultSceneDefinition();
  return applySceneBinding(scene, buildProjectBinding(scene, paths));
}

function pathsOfPage({ paths }: WorkDocuments, scene: SceneDefinition, pageId: string) {
  const page = findScenePage(scene, pageId);
  return page ? documentsOfPage(page, scene, paths.filter(isTextDocument)) : [];
}

/** The documents that tell of the people of a novel. */
export const characterPaths = (documents: WorkDocuments): readonly string[] =>
  pathsOfPage(documents, boundScene(documents), 'characters');

/** The chapters alone, which change with nearly every run. */
export async function buildManuscript(
  documents: WorkDocuments,
  scene = boundScene(documents),
): Promise<ProjectArchive['manuscript']> {
  await letOthersIn();
  const folder = manuscriptSourcePath(scene);
  const named = await mapInPieces(documents.paths.filter(isTextDocument), (path) =>
    chapterFiles([path], folder).map(readChapterName),
  );
  await letOthersIn();
  const chapters = chapterOrder(named.flat());
  const last = chapters.at(-1);
  const text = last ? await documents.read(last.path) : '';
  await letOthersIn();
  return parseByFile(chapters, text);
}

/** "| 姓名 | 年龄 |" and "姓名：林晚" say whom a section tells of, whatever it is called. */
const OF_PEOPLE = /^[\s>*-]*(?:姓名[*\s]*[：:]|\|(?:.*\|)?\s*姓名\s*\|)/;

const isTold = (line: string) => isFilledText(line) && !/^[（(]/.test(line);

const textOf = ({ level, title, body = '', children }: HeadingNode): string =>
  [`${'#'.repeat(level)} ${title}`, body, ...children.map(textOf)].join('\n');
const documentOf = (node: HeadingNode): PeopleDocument => ({
  path: node.source.file,
  text: textOf(node),
  title: node.title,
});

/** All notes may stand in one document: its section 人物 then tells of the people as 人物.md would. */
function sectionsIn(node: HeadingNode): readonly (readonly [page: string, node: HeadingNode])[] {
  const [first = ''] = node.body?.split('\n').filter(isTold) ?? [];
  const page = OF_PEOPLE.test(first) ? 'characters' : pageNamed(plainTitle(node.title));
  if (page === 'characters' && parsePeople([documentOf(node)]).length > 0) return [[page, node]];
  const volumes = page === 'plot' ? toPlotVolumes([node]) : [];
  if (page && volumes.some(({ title }) => volumeNumber(title))) return [[page, node]];
  return node.level > 1 ? [] : node.children.flatMap(sectionsIn);
}

async function buildNovelArchive(
  documents: WorkDocuments,
  told?: ToldThings,
): Promise<ProjectArchive> {
  const scene = boundScene(documents);
  const readPage = (page: string) => readFilled(documents, pathsOfPage(documents, scene, page));
  const headingsOf = ({ text, path }: Document) => parseNote(text, path);

  const profile = await buildProfile(documents);
  const notes = await readPage('settings');
  const noted = notes.flatMap(headingsOf);
  const sections = noted.flatMap(sectionsIn);
  const sectionsOf = (id: string) => sections.flatMap(([page, node]) => (page === id ? node : []));
  const taken = new Set(sections.map(([, node]) => node));
  const { rules: before = [] } = told ?? {};
  const knownRules = new Set(before.flatMap((rule) => (rule.below === undefined ? rule.name : [])));
  // A heading with nothing but such sections says nothing of the world.
  const ofWorld = (nodes: readonly HeadingNode[]): readonly HeadingNode[] =>
    nodes.flatMap((node) => {
      const children = ofWorld(node.children);
      const isEmptied = !node.body && children.length === 0 && node.children.length > 0;
      if (taken.has(node) || isEmptied) return [];
      // Nor does one with nothing but known rules, which their author has put into one document.
      const [isKnown, ...areKnown] = [node, ...children].map(({ title }) => knownRules.has(title));
      return !node.body && !isKnown && areKnown.includes(true) ? children : { ...node, children };
    });
  const rules = withOwnTitles(
    toWorldRules(ofWorld(noted)).filter((rule) => !isMapOrHistoryRule(rule)),
  );
  const ofPeople = [...(await readPage('characters')), ...sectionsOf('characters').map(documentOf)];
  const roles = parsePeople(ofPeople, false, told?.roles);
  const outlines = inOrderOfNumerals(pathsOfPage(documents, scene, 'plot'));
  const plot = (await readFilled(documents, outlines)).flatMap(headingsOf);
  const volumes = toPlotVolumes([...plot, ...sectionsOf('plot')]);
  const manuscript = await buildManuscript(documents, scene);
  return {
    ...(profile && { profile }),
    ...(rules.length > 0 && { settings: { rules } }),
    ...(roles.length > 0 && { characters: { roles } }),
    ...(volumes.length > 0 && { plot: { volumes } }),
    ...(manuscript && { manuscript }),
  };
}

/** The author's own choice of files for each role, in `.inkloom/drama.json`. */
export async function readDramaRoleConfig(
  read: WorkDocuments['read'],
): Promise<DramaRoleConfig | undefined> {
  const config = parseJson((await read('.inkloom/drama.json')).replace(/^\uFEFF/, ''));
  const given = isRecord(config) && isRecord(config.roles) ? config.roles : {};
  const roles = Object.entries(given).flatMap(([name, files]) => {
    const role = roleNamed(name);
    const patterns = [files].flat().filter(isFilledText);
    return role && patterns.length > 0 ? [[role, patterns] as const] : [];
  });
  return roles.length > 0 ? Object.fromEntries(roles) : undefined;
}

export const groupDramaDocuments = async ({ paths, read }: WorkDocuments) =>
  resolveDramaRoles(
    paths.map((path) => ({ path })),
    await readDramaRoleConfig(read),
  );

const DRAMA_RULES: readonly DramaRole[] = ['market', 'benchmark', 'story', 'scenes'];

async function buildDramaArchive(documents: WorkDocuments, told?: ToldThings) {
  const groups = await groupDramaDocuments(documents);
  const readRoles = (...roles: readonly DramaRole[]) =>
    readFilled(
      documents,
      roles.flatMap((role) => groups[role].map(({ path }) => path)),
    );
  const rules = (await readRoles(...DRAMA_RULES)).flatMap(({ text, path }) =>
    toWorldRules(parseNote(text, path), { withMainDetail: true }),
  );
  const roles = parsePeople(await readRoles('characters'), true, told?.roles);
  return {
    ...(rules.length > 0 && { settings: { rules } }),
    ...(roles.length > 0 && { characters: { roles } }),
  };
}

interface Work extends Pick<ProjectRecord, 'name' | 'scene'> {
  /** What the author has written about it. */
  readonly story?: string;
}

/** What the program can know of a work without a model, read from the author's documents. */
export async function buildDomain(
  { name, scene: sceneId, story }: Work,
  documents: WorkDocuments,
  told?: ToldThings,
): Promise<ProjectDomain> {
  const scene = defaultSceneDefinition(sceneId);
  const record = {
    schemaVersion: DOMAIN_SCHEMA_VERSION,
    template: scene.id,
    updatedAt: new Date().toISOString(),
    stale: false,
  };
  if (sceneId === 'short-drama') {
    const profile = { name, ...(story && { oneLine: story, storyLine: story }), genre: '短剧' };
    const archive = { profile, ...(await buildDramaArchive(documents, told)) };
    return { ...record, archive, binding: { pages: {} }, todos: [] };
  }
  const archive = await buildNovelArchive(documents, told);
  return {
    ...record,
    archive,
    binding: buildProjectBinding(scene, documents.paths),
    view: DEFAULT_DOMAIN_VIEW,
  };
}
