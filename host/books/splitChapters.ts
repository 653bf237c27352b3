import { finiteOr0 } from './cleaningSummary';
import { rebuildLedger } from './ledger';
import { resolveBookPaths } from './library';
import { reachableFile } from './reachableFile';
import { runSplitScript, splitArguments } from './splitScript';
import { ensureLibraryDirectory } from './writeFailures';

const WORDING = {
  failed: '分章失败',
  unreadable: '分章脚本 stdout 解析失败',
  quotesOutput: true,
} as const;

interface SplitOptions {
  /** Splits the cleaned texts, and leaves them in this folder. */
  readonly cleanOut?: string;
}

/** Splits the files into the book, only inside its turn. Answers how many chapters there are. */
export async function splitChapters(
  filePaths: readonly string[],
  bookName: string,
  { cleanOut }: SplitOptions = {},
): Promise<number> {
  for (const path of filePaths) await reachableFile(path);
  const { bookRoot } = resolveBookPaths(bookName);
  await ensureLibraryDirectory(bookRoot, '创建参考书目录');
  const cleaning = cleanOut ? ['--clean', '--clean-out', cleanOut] : [];
  const summary = await runSplitScript(
    [...splitArguments(filePaths, bookName), '--out', bookRoot, ...cleaning],
    WORDING,
  );
  await rebuildLedger(bookName);
  return finiteOr0(summary.totalChapters);
}
