import { inOneWriting } from '../../../lib/archive/oneWriting';
import { readTitle } from '../../../lib/archive/ruleParts';
import { thingsIn } from '../../../lib/archive/told';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectDomain } from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';
import type { ArchiveUpdate } from './archiveUpdate';

// A run speaks of people and rules as the archive called them when it began. Meanwhile another conversation may have
// given them new names: taken as it is, the report would bring the old ones back.

type NewNames = ReadonlyMap<unknown, string>;

/** The names that nobody bears any more, with those of today. */
function newNames({ archive, told: things }: ProjectDomain, list: 'roles' | 'rules'): NewNames {
  const told = things?.[list] ?? [];
  const present = new Set(thingsIn(archive)[list].map(({ key }) => key));
  // What is a part of a rule now has no name of its own for a report.
  const isWhole = (key: string) => readTitle(key).below === undefined;
  const renamed = told.filter(({ key }) => present.has(key) && isWhole(key));
  return new Map(
    renamed.flatMap(({ key, formerly = [] }) =>
      formerly.flatMap((name) => (present.has(name) ? [] : [[name, key] as const])),
    ),
  );
}

function callRows(page: JsonRecord, list: string, member: string, names: NewNames): JsonRecord {
  const rows = listOf(page[list]);
  const said = new Set(rows.map((row) => isRecord(row) && row[member]));
  const call = (row: unknown) => {
    const name = isRecord(row) && names.get(row[member]);
    return name && !said.has(name) ? { ...(row as JsonRecord), [member]: name } : row;
  };
  return rows.length > 0 ? { ...page, [list]: rows.map(call) } : page;
}

const IN_BRACKETS = /(?<=\[)[^\]]{0,299}(?=\])/g;

function callInPath(edit: unknown, page: RegExp, member: string, names: NewNames): unknown {
  if (!isRecord(edit) || !page.test(String(edit.path))) return edit;
  const value = edit.value ?? edit.fields;
  const path = String(edit.path).replace(IN_BRACKETS, (name) => {
    // Whoever is given the name expressly is somebody new.
    const isNew = isRecord(value) && value[member] === name;
    return (!isNew && names.get(name)) || name;
  });
  return { ...edit, path };
}

/** Many a model writes simplified characters whatever the work does, and means nobody else by them. */
function inOwnLetters({ archive }: ProjectDomain, update: ArchiveUpdate): ArchiveUpdate {
  const { roles, rules } = thingsIn(archive);
  const own = [...roles, ...rules].map(({ name }) => name);
  const names = new Map(own.map((name) => [inOneWriting(name), name]));
  for (const name of own) names.set(name, name);
  if (names.size === new Set(own).size) return update;
  const ownName = (name: string) => names.get(name) ?? name;
  // The paths of edits name them too.
  return JSON.parse(JSON.stringify(update), (_, value) =>
    typeof value === 'string' ? ownName(value).replace(IN_BRACKETS, ownName) : value,
  );
}

/** The update with the names that its rows have now. */
export function callAsNow(domain: ProjectDomain, given: ArchiveUpdate): ArchiveUpdate {
  const update = inOwnLetters(domain, given);
  const people = newNames(domain, 'roles');
  const rules = newNames(domain, 'rules');
  if (people.size + rules.size === 0) return update;
  const { characters, settings, ...pages } = update.result?.archive ?? {};
  const archive = {
    ...pages,
    ...(characters && { characters: callRows(characters, 'roles', 'name', people) }),
    ...(settings && { settings: callRows(settings, 'rules', 'title', rules) }),
  };
  return {
    ...update,
    result: update.result && { ...update.result, ...(update.result.archive && { archive }) },
    edits: update.edits
      .map((edit) => callInPath(edit, /^\/+archive\/+characters\//, 'name', people))
      .map((edit) => callInPath(edit, /^\/+archive\/+settings\//, 'title', rules)),
  };
}

/** Calls people by the names of today where an update has named them beside their own rows. */
export function callOthersAsNow(domain: ProjectDomain): ProjectDomain {
  const people = newNames(domain, 'roles');
  if (people.size === 0) return domain;
  const called = structuredClone(domain);
  renameForOthers(called, people);
  return called;
}
