import { lazy, Suspense } from 'react';
import type { Components, Options } from 'react-markdown';

export type Plugins = NonNullable<Options['remarkPlugins']>;

export interface MarkdownTextProps {
  readonly text: string;
  readonly plugins?: Plugins;
  readonly components?: Components;
}

// The parser is as large as the rest of the workspace. It is fetched beside it, not before it.
const markdown = import('./Markdown');
const Markdown = lazy(async () => ({ default: (await markdown).Markdown }));

/** Markdown as the agent writes it; for a first moment, the plain text. */
export function MarkdownText(props: MarkdownTextProps) {
  return (
    <Suspense fallback={<p style={{ whiteSpace: 'pre-wrap' }}>{props.text}</p>}>
      <Markdown {...props} />
    </Suspense>
  );
}
