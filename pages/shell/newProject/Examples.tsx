import type { ProjectScene } from '../../../shared/records/project';
import { track } from '../../stores/analytics';
import { Cases, CasesHead } from '../../workspace/guide/Cases';
import { useExamples } from '../../workspace/guide/useExamples';
import styles from './NewProjectScreen.module.css';

/** A few beginnings for an author who has none yet. */
export function Examples({
  scene,
  onChoose,
}: {
  readonly scene: ProjectScene;
  readonly onChoose: (text: string) => void;
}) {
  const { examples, status, more } = useExamples(scene, 'open_new');
  if (status === 'ready' && examples.length === 0) return null;
  return (
    <section className={styles.examples} aria-label="写作案例">
      <CasesHead status={status} onMore={more} />
      <Cases
        examples={examples}
        status={status}
        onChoose={({ text }) => {
          track('case_clicked', { action: 'select', scene, source: 'create' });
          onChoose(text);
        }}
      />
    </section>
  );
}
