import { countShotRows, type MarkdownTable, parseMarkdownTables } from '../../../lib/script';
import { readingPlugins } from '../../reading/document/readingPlugins';
import { MarkdownText } from '../../reading/MarkdownText';
import style from './ShotIntentTable.module.css';

/** A table as Markdown wants it: authors are free with the line below its headers. */
const written = ({ headers, rows }: MarkdownTable): string =>
  [headers, headers.map(() => '---'), ...rows]
    .map((cells) => `|${cells.map((cell) => cell.replaceAll('|', '\\|')).join('|')}|`)
    .join('\n');

/** The shots of an episode as the author has planned them, scene by scene where there are more tables. */
export function ShotIntentTable({ text }: { readonly text: string }) {
  const tables = parseMarkdownTables(text).filter(({ rows }) => rows.length > 0);
  return (
    <>
      <p className={`fine ${style.note}`}>
        {countShotRows(text)} 镜 · 12 字段 · 风险与 fallback 必填
      </p>
      {tables.length === 0 && (
        <p className={`fine ${style.note}`}>这张表不是标准 Markdown 表格，先按原文显示。</p>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls is scrolled by key, too. */}
      <section className={style.frame} aria-label="镜头意图表" tabIndex={0}>
        {tables.length === 0 ? (
          <pre>{text}</pre>
        ) : (
          <MarkdownText text={tables.map(written).join('\n\n')} plugins={readingPlugins} />
        )}
      </section>
    </>
  );
}
