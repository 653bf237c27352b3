import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import { writeDocuments } from '../../e2e/sampleWorks';
import type { JsonRecord } from '../../shared/jsonValues';
import type { ProjectRecord } from '../../shared/records/project';
import { applyProjectSiteUpdateFromRun } from '../projects/archive/archive';
import { readProjectDomain } from '../projects/archive/archiveFile';
import { createProject } from '../projects/newProject';
import { deleteProject } from '../projects/projectStore';

/** A work of its own for each test, with what its author does to the documents and its agent to the archive. */
export function workOfEachTest(name: string) {
  const project = {} as ProjectRecord;
  beforeEach(async () => {
    Object.assign(project, await createProject({ name }));
  });
  afterEach(() => deleteProject(project.id));
  const report = (call: JsonRecord) => applyProjectSiteUpdateFromRun(project.id, '', [call]);
  return {
    project,
    write: (documents: Readonly<Record<string, string>>) =>
      writeDocuments(project.folderPath, documents),
    remove: (path: string) => rm(join(project.folderPath, path), { recursive: true }),
    report,
    edit: (...edits: readonly JsonRecord[]) => report({ edits }),
    archive: async () => (await readProjectDomain(project.id)).domain?.archive,
  };
}
