import { writeSync } from 'node:fs';
import { join } from 'node:path';
import { type Desktop, installDesktop } from '../desktop/port';
import { appendConversationMessage, createConversation } from '../projects/conversations';
import { createProject } from '../projects/newProject';
import { renameProject, requireProject } from '../projects/projectStore';
import { writeProjectFile } from '../workspace/projectFiles';

// The other half of crash.test.ts: a host that writes without pause until it is killed. Whatever it
// was told is safe it says on its standard output.

const [folder = '', projectId = '', conversationId = '', start = '0'] = process.argv.slice(2);
installDesktop({
  app: { getAppPath: () => process.cwd(), getPath: (name: string) => join(folder, name) },
} as unknown as Desktop);

/** Long enough to need several writes, and telling by itself whether it is whole. */
const textOf = (count: number): string => `${count} `.repeat(40_000);

async function writeOn(what: string, write: (count: number) => Promise<unknown>): Promise<void> {
  for (let count = Number(start); ; count++) {
    await write(count);
    writeSync(1, `${what} ${count}\n`);
  }
}

const project = await requireProject(projectId);
await Promise.all([
  writeOn('message', (count) =>
    appendConversationMessage(project, conversationId, {
      type: 'message',
      id: String(count),
      role: 'user',
      createdAt: new Date().toISOString(),
      content: textOf(count),
    }),
  ),
  writeOn('document', (count) => writeProjectFile(projectId, '正文/第一章.md', textOf(count))),
  writeOn('name', (count) => renameProject(projectId, `第${count}稿`)),
  writeOn('conversation', (count) => createConversation(projectId, { title: `对话${count}` })),
  writeOn('project', (count) => createProject({ name: `新书${count}` })),
]);
