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
import type { DomainProfile, ProjectArchive, ProjectDomain } from '../../shared/records/archive';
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
import { type HeadingNode, parseByHeading, parseNote } from './headings';
import { parseCharacters, parsePeople } from './people';
import { plainTitle } from './personNames';
import { toPlotVolumes, volumeNumber } from './plotVolumes';
import { placeKey } from './told';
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

/** All notes may stand in one document: its section 人物 then tells of the people as 人物.md would. */
function sectionsIn({ path, text }: Document) {
  const sections: { page?: string; readonly depth: number; readonly lines: string[] }[] = [];
  let level = 2;
  for (const line of text.split(/\r?\n/)) {
    const [, marks = '', title = ''] = /^(#{1,2})\s+(\S.*)$/.exec(line) ?? [];
    if (marks && marks.length <= level) {
      const page = pageNamed(plainTitle(title));
      level = page === 'characters' || page === 'plot' ? marks.length : 2;
      sections.push({ ...(page && { page }), depth: marks.length, lines: [] });
    }
    const section = sections.at(-1);
    if (section && OF_PEOPLE.test(line) && !section.lines.slice(1).some(isTold)) {
      section.page = 'characters';
      level = section.depth;
    }
    section?.lines.push(line);
  }
  return sections.flatMap(({ page, lines }) => {
    const section = { page, path, text: lines.join('\n') };
    const nodes = parseByHeading(section.text, path);
    const isTold =
      page === 'characters'
        ? parseCharacters(section.text, path).length > 0
        : page === 'plot' && toPlotVolumes(nodes).some(({ title }) => volumeNumber(title));
    return isTold ? [{ ...section, place: placeKey(nodes[0]?.source) }] : [];
  });
}

async function buildNovelArchive(documents: WorkDocuments): Promise<ProjectArchive> {
  const scene = boundScene(documents);
  const readPage = (page: string) => readFilled(documents, pathsOfPage(documents, scene, page));
  const headingsOf = ({ text, path }: Document) => parseNote(text, path);

  const profile = await buildProfile(documents);
  const notes = await readPage('settings');
  const sections = notes.flatMap(sectionsIn);
  const sectionsOf = (id: string) => sections.filter(({ page }) => page === id);
  const places = new Set(sections.map(({ place }) => place));
  // A heading with nothing but such sections says nothing of the world.
  const ofWorld = (nodes: readonly HeadingNode[]): readonly HeadingNode[] =>
    nodes.flatMap((node) => {
      const children = ofWorld(node.children);
      const isTaken = places.has(placeKey(node.source));
      const isEmptied = !node.body && children.length === 0 && node.children.length > 0;
      return isTaken || isEmptied ? [] : [{ ...node, children }];
    });
  const rules = withOwnTitles(
    toWorldRules(ofWorld(notes.flatMap(headingsOf))).filter((rule) => !isMapOrHistoryRule(rule)),
  );
  const roles = parsePeople([...(await readPage('characters')), ...sectionsOf('characters')]);
  const outlines = inOrderOfNumerals(pathsOfPage(documents, scene, 'plot'));
  const plot = [...(await readFilled(documents, outlines)), ...sectionsOf('plot')];
  const volumes = toPlotVolumes(plot.flatMap(headingsOf));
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

async function buildDramaArchive(documents: WorkDocuments): Promise<ProjectArchive> {
  const groups = await groupDramaDocuments(documents);
  const readRoles = (...roles: readonly DramaRole[]) =>
    readFilled(
      documents,
      roles.flatMap((role) => groups[role].map(({ path }) => path)),
    );
  const rules = (await readRoles(...DRAMA_RULES)).flatMap(({ text, path }) =>
    toWorldRules(parseNote(text, path), { withMainDetail: true }),
  );
  const roles = parsePeople(await readRoles('characters'), true);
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
    const archive = { profile, ...(await buildDramaArchive(documents)) };
    return { ...record, archive, binding: { pages: {} }, todos: [] };
  }
  const archive = await buildNovelArchive(documents);
  return {
    ...record,
    archive,
    binding: buildProjectBinding(scene, documents.paths),
    view: DEFAULT_DOMAIN_VIEW,
  };
}
