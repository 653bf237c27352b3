import { RefreshCw } from 'lucide-react';
import type { ProjectScene } from '../../../shared/records/project';
import { Button } from '../../kit/Button';
import { track } from '../../stores/analytics';
import styles from './NewProjectScreen.module.css';
import { useExamples } from './useExamples';

/** A few beginnings for an author who has none yet. */
export function Examples({
  scene,
  onChoose,
}: {
  readonly scene: ProjectScene;
  readonly onChoose: (text: string) => void;
}) {
  const { examples, status, more } = useExamples(scene);
  if (status === 'ready' && examples.length === 0) return null;
  return (
    <section className={styles.examples} aria-label="写作案例">
      <div className="guide-head">
        <span>没想好？从这些开始</span>
        <Button
          tone="quiet"
          isSmall
          icon={RefreshCw}
          disabled={status === 'loading'}
          onClick={more}
        >
          换一批
        </Button>
      </div>
      {status === 'loading' && <p className={styles.status}>正在准备案例…</p>}
      {status === 'failed' && <p className={styles.status}>案例暂时加载失败，可直接输入。</p>}
      {status === 'ready' &&
        examples.map(({ text }) => (
          <button
            type="button"
            key={text}
            className="guide-case"
            onClick={() => {
              track('case_clicked', { action: 'select', scene, source: 'create' });
              onChoose(text);
            }}
          >
            <span>{text}</span>
          </button>
        ))}
    </section>
  );
}
