import { join } from 'node:path';
import type { ReferenceBookSummary, SourceInspection } from '../../shared/records/book';
import { fileExists } from '../disk/existence';
import { removeFolder } from '../disk/onceReleased';
import { listBooks } from './bookList';
import { finiteOr0, qualityReasonsOf, readCleaningSummary } from './cleaningSummary';
import { currentLedger, rebuildLedger } from './ledger';
import { bookRootPath, CLEAN_OUT_DIR, inBookTurn } from './library';
import { ensureLibrarySourceCopies, rewriteLibrarySourceCopies } from './sourceCopies';
import { checkMayRenumber } from './sourceGate';
import { splitChapters } from './splitChapters';
import { runSplitScript, splitArguments } from './splitScript';

/** The texts that the book was made from. Refuses a book whose chapters must keep their numbers. */
async function resolveSourceFilePaths(bookName: string): Promise<string[]> {
  const ledger = await currentLedger(bookName);
  if (!ledger) {
    throw new Error(`没有这本书的台账，无法确定要处理哪些 TXT：${bookName}。请重新上传 TXT。`);
  }
  checkMayRenumber(ledger);
  const paths = ledger.source.files.flatMap(({ state, filePath }) =>
    state === 'active' && filePath ? [filePath] : [],
  );
  if (paths.length === 0) {
    throw new Error('台账里没有这本书的源文本路径（可能是旧版导入或副本已移走），请重新上传 TXT。');
  }
  for (const path of paths) {
    if (!(await fileExists(path))) throw new Error(`源文本不在了：${path}。请重新上传 TXT。`);
  }
  return paths;
}

/** Looks for what a cleaning would take out of the book, and changes nothing. */
export async function inspectBookSource(bookName: string): Promise<SourceInspection> {
  const paths = await resolveSourceFilePaths(bookName);
  const summary = await runSplitScript([...splitArguments(paths, bookName), '--dry-run'], {
    failed: '源体检失败',
    unreadable: '源体检脚本 stdout 解析失败',
  });
  const cleaning = readCleaningSummary(summary.cleaning);
  if (!cleaning) {
    throw new Error('源体检没有返回可清洗项结论，请更新 tool-split-chapters 技能后重试。');
  }
  return {
    bookName,
    cleaning,
    chapterCount: finiteOr0(summary.totalChapters),
    confidence: typeof summary.confidence === 'number' ? summary.confidence : null,
    agentArbitrationRequired: summary.agentArbitrationRequired === true,
    reasons: qualityReasonsOf(summary),
  };
}

async function cleanInTurn(bookName: string): Promise<void> {
  await resolveSourceFilePaths(bookName);
  const bookRoot = bookRootPath(bookName);
  if (await ensureLibrarySourceCopies(bookRoot)) await rebuildLedger(bookName);
  const copies = await resolveSourceFilePaths(bookName);
  const cleanOut = join(bookRoot, CLEAN_OUT_DIR);
  const clear = () => removeFolder(cleanOut);
  await clear();
  try {
    await splitChapters(copies, bookName, { cleanOut });
    await rewriteLibrarySourceCopies(bookRoot, copies, cleanOut);
  } finally {
    await clear();
  }
}

/** Takes out of the book's own copies what a site has left in them, and splits them anew. */
export async function cleanBookSource(bookName: string): Promise<ReferenceBookSummary> {
  bookRootPath(bookName);
  await inBookTurn(bookName, () => cleanInTurn(bookName));
  const book = (await listBooks()).find((listed) => listed.bookName === bookName);
  if (book) return book;
  throw new Error(`清洗完成，但重新扫描书库时没找到这本书：${bookName}`);
}
