import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { EditorPage } from './page';

declare global {
  var editorPage: EditorPage;
}

/** The real editor, alone in a page of a real browser. */
export async function startEditorPage(): Promise<{ browser: Browser; open: () => Promise<Page> }> {
  const { outputFiles } = await build({
    entryPoints: ['e2e/editor/page.tsx'],
    bundle: true,
    write: false,
    outdir: 'out',
    logLevel: 'error',
    jsx: 'automatic',
    loader: { '.woff': 'empty', '.woff2': 'empty', '.ttf': 'empty' },
    define: { 'process.env.NODE_ENV': '"development"' },
  });
  const [script = '', look = ''] = ['.js', '.css'].map(
    (ending) => outputFiles.find(({ path }) => path.endsWith(ending))?.text,
  );
  const browser = await chromium.launch({
    executablePath: process.env.INKLOOM_BROWSER,
    args: ['--no-sandbox'],
  });
  const open = async () => {
    const page = await browser.newPage();
    await page.setContent('<!doctype html><body></body>');
    // Without its look the editor would get other blanks than those that were typed.
    await page.addStyleTag({ content: look });
    await page.addScriptTag({ content: script });
    return page;
  };
  return { browser, open };
}
