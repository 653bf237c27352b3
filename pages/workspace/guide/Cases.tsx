import { RefreshCw } from 'lucide-react';
import type { ZeroStateExample } from '../../../shared/records/feeds';
import { Button } from '../../kit/Button';
import style from './guide.module.css';
import type { Examples } from './useExamples';

export function CasesHead({
  status,
  onMore,
}: Pick<Examples, 'status'> & { readonly onMore: () => void }) {
  return (
    <div className="guide-head">
      <span>没想好？从这些开始</span>
      <Button
        tone="quiet"
        isSmall
        icon={RefreshCw}
        disabled={status === 'loading'}
        onClick={onMore}
      >
        换一批
      </Button>
    </div>
  );
}

/** Beginnings to choose from, or why there are none. */
export function Cases({
  examples,
  status,
  onChoose,
}: Pick<Examples, 'examples' | 'status'> & {
  readonly onChoose: (example: ZeroStateExample) => void;
}) {
  const reason =
    status === 'loading'
      ? '正在准备案例…'
      : status === 'error'
        ? '案例暂时加载失败，可直接输入。'
        : examples.length === 0 && '这一类还在准备中，可直接输入。';
  if (reason) return <p className={`fine ${style.status}`}>{reason}</p>;
  return examples.map((example) => (
    <button
      key={example.text}
      type="button"
      className="guide-case"
      title={example.text}
      onClick={() => onChoose(example)}
    >
      {example.note && <span className="tag">{example.note}</span>}
      <span>{example.text}</span>
    </button>
  ));
}
