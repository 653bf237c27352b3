import { rm } from 'node:fs/promises';
import { removeBookImportJobs } from './importJobs';
import { bookRootPath, inBookTurn, isFolderName } from './library';

const remove = (folder: string): Promise<boolean> =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 }).then(
    () => true,
    () => false,
  );

/** Takes a book out of the library with all its results. */
export async function deleteBook(bookName: string): Promise<boolean> {
  if (!isFolderName(bookName)) return false;
  const bookRoot = bookRootPath(bookName);
  return inBookTurn(bookName, async () => {
    // Its jobs go after it: while anything of the book is left, it stays on the shelf.
    if (!(await remove(bookRoot))) return false;
    await removeBookImportJobs(bookName);
    return true;
  });
}
