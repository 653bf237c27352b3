import { countShotRows, type MarkdownTable, parseMarkdownTables } from '../../../lib/script';
import style from './ShotIntentTable.module.css';

function ShotTable({ table: { headers, rows } }: { readonly table: MarkdownTable }) {
  return (
    <table className={style.table}>
      <thead>
        <tr>
          {headers.map((header, column) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: cells are nothing but their places.
            <th key={column}>{header}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((cells, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above.
          <tr key={row}>
            {headers.map((_, column) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: as above.
              <td key={column}>{cells[column]}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** The shots of an episode as the author has planned them, scene by scene where there are more tables. */
export function ShotIntentTable({ text }: { readonly text: string }) {
  const tables = parseMarkdownTables(text).filter(({ rows }) => rows.length > 0);
  return (
    <>
      <p className={style.note}>{countShotRows(text)} 镜 · 12 字段 · 风险与 fallback 必填</p>
      {tables.length === 0 && (
        <p className={style.note}>这张表不是标准 Markdown 表格，先按原文显示。</p>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls is scrolled by key, too. */}
      <section className={style.frame} aria-label="镜头意图表" tabIndex={0}>
        {tables.length === 0 && <pre>{text}</pre>}
        {tables.map((table, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: tables have no state.
          <ShotTable key={index} table={table} />
        ))}
      </section>
    </>
  );
}
