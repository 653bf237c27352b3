import { type FileChangeBatch, pathsOf } from './fileChanges';

export interface UndoFacts {
  /** What the reply changed as well and is not taken back now, since another run wrote there too. */
  readonly leftOut?: FileChangeBatch;
  /** All that it may have changed and is not taken back now. */
  readonly others?: FileChangeBatch;
  /** Nobody knows whether the reply made these changes. */
  readonly isUnattributed?: boolean;
}

const NAMED = 3;

function named(paths: readonly string[]): string {
  const names = paths.slice(0, NAMED).join('、');
  return paths.length > NAMED ? `${names} 和另外 ${paths.length - NAMED} 个文件` : names;
}

/** What an author should know before changes are taken back. */
export function undoQuestion(
  changes: FileChangeBatch,
  { leftOut = [], isUnattributed = false }: UndoFacts = {},
): string {
  const paths = pathsOf(changes);
  const what = isUnattributed
    ? `将尝试撤销 ${paths.length} 个文件在本轮期间的修改，它们可能是另一个对话或别的程序写下的。`
    : `将尝试撤销这条回复对 ${paths.length} 个文件的本地修改。`;
  // Of several changes to one file the last one counts.
  const deleted = paths.filter(
    (path) => changes.findLast((change) => change.path === path)?.action === 'create',
  );
  const shared = pathsOf(changes.filter(({ hasOtherWriter }) => hasOtherWriter));
  const besideCommands = changes.filter(({ isBesideCommand }) => isBesideCommand);
  // Named first are those in which somebody else is known to have written.
  const mixed = besideCommands.filter(({ isPartlyUnseen }) => isPartlyUnseen);
  const unsure = pathsOf([...mixed, ...besideCommands]);
  const kept = pathsOf(leftOut);
  return [
    `${what}若文件已被之后的操作改动，会自动跳过以避免覆盖新内容。`,
    deleted.length > 0 && `若之后没有改动，将删除 ${named(deleted)}，「重新应用」可以找回。`,
    shared.length > 0 && `另一个对话同时写过 ${named(shared)}，它写下的内容可能一起撤销。`,
    unsure.length > 0 &&
      `命令运行时改动了 ${named(unsure)}，别的程序同时写下的内容可能一起撤销，「重新应用」可以找回。`,
    kept.length > 0 && `不包括 ${named(kept)}：另一个对话同时写过，可以在文件那一行单独撤销。`,
  ]
    .filter(Boolean)
    .join('\n');
}
