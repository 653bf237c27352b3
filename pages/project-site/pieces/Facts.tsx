import { Fragment } from 'react';
import type { ArchiveSource } from '../../../shared/records/archive';
import { MarkdownBlock } from './MarkdownBlock';

/** What is known of a thing, line by line. What is not known has no line. */
export function Facts({ rows }: { readonly rows: readonly (readonly [string, string?])[] }) {
  return (
    <dl className="facts">
      {rows.map(
        ([label, text]) =>
          text && (
            <Fragment key={label}>
              <dt>{label}</dt>
              <dd>
                <MarkdownBlock text={text} />
              </dd>
            </Fragment>
          ),
      )}
    </dl>
  );
}

/** The document from which a thing was read. */
export function SourceNote({ source }: { readonly source?: ArchiveSource }) {
  if (!source?.file) return null;
  return (
    <p className="source">
      来源：{source.file}
      {source.heading && ` · ${source.heading}`}
    </p>
  );
}
