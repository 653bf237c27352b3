import { type CSSProperties, lazy, Suspense } from 'react';
import type { Components, Options } from 'react-markdown';
import { Net } from '../kit/Net';
import { isNestedTooDeep } from './deepNesting';

export type Plugins = NonNullable<Options['remarkPlugins']>;

export interface MarkdownTextProps {
  readonly text: string;
  readonly plugins?: Plugins;
  readonly components?: Components;
}

// The parser is as large as the rest of the workspace. It is fetched beside it, not before it.
const markdown = import('./Markdown');
const Markdown = lazy(async () => ({ default: (await markdown).Markdown }));

const PLAIN: CSSProperties = { whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' };

/** Markdown as the agent writes it; where it cannot be drawn, the plain text. */
export function MarkdownText(props: MarkdownTextProps) {
  const { text } = props;
  const plain = <p style={PLAIN}>{text}</p>;
  if (isNestedTooDeep(text)) return plain;
  return (
    <Net subject={text} instead={plain}>
      {/* Until the parser is there the text keeps its room: nobody wants to read its signs. */}
      <Suspense fallback={<p style={{ ...PLAIN, visibility: 'hidden' }}>{text}</p>}>
        <Markdown {...props} />
      </Suspense>
    </Net>
  );
}
