import { baseName } from '../../shared/paths';
import { tellingLines } from '../../shared/textLikeness';
import { bridge } from '../bridge/bridge';
import type { ConfirmRequest } from './dialogRequest';
import { moveAll } from './documents/movedDocuments';
import { isCopyOf, isReplaced } from './documents/whereabouts';
import type { OpenFile } from './rightPanelTabs';

// What an author is asked about a document that is not in its place.

/** There is nothing to load: the author's own text is all that is left of the file. */
export const questionGone = (path: string, writeHere: () => Promise<void>): ConfirmRequest => ({
  kind: 'confirm',
  title: '文件已被移走或删除',
  description: `「${baseName(path)}」已经不在原处。你写的内容还在这里，要把它存回去吗？`,
  confirmText: '存回原处',
  onConfirm: writeHere,
});

/** Where the text of a document stands by now, if another one has come to its place. */
async function findSentAway(projectId: string, file: OpenFile) {
  const [line] = [...tellingLines(file.content)].sort((one, other) => other.length - one.length);
  if (!line || !(await isReplaced(projectId, file))) return undefined;
  const hits = await bridge.searchFiles(projectId, line);
  const places = new Set(hits.map(({ path }) => path));
  places.delete(file.path);
  const read = (path: string) => bridge.readFile(projectId, path).catch(() => undefined);
  const [here, ...texts] = await Promise.all([file.path, ...places].map(read));
  // Without a title any other place looks like a copy. But who writes a chapter anew beside one leaves its title here too.
  const isCopy = (text: OpenFile) =>
    [here, text].every((one) => isCopyOf(one?.content, file.content));
  return texts.find((text) => text && !isCopy(text))?.path;
}

/** Where chapters have other numbers by now, the author's words would take the place of another one. */
export async function questionWhere(
  projectId: string,
  file: OpenFile,
  writeHere: () => Promise<void>,
): Promise<ConfirmRequest | undefined> {
  const to = await findSentAway(projectId, file);
  if (to === undefined) return undefined;
  return {
    kind: 'confirm',
    title: '这里现在是另一篇文字',
    description: `「${file.path}」里已经是别的内容，你写的这一篇现在在「${to}」。要把你的修改带过去吗？`,
    confirmText: '带过去',
    onConfirm: () => moveAll(projectId, [[file, to]]),
    alternative: { text: '写在这里', onChoose: writeHere },
  };
}
