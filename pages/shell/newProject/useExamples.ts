import { useEffect, useState } from 'react';
import type { ZeroStateExample } from '../../../shared/records/feeds';
import type { ProjectScene } from '../../../shared/records/project';
import { bridge } from '../../bridge/bridge';

const SHOWN = 3;

/** Beginnings for one kind of work. `more` asks for others. */
export function useExamples(scene: ProjectScene) {
  const [examples, setExamples] = useState<readonly ZeroStateExample[]>([]);
  const [status, setStatus] = useState<'loading' | 'ready' | 'failed'>('loading');
  const [batch, setBatch] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every batch is asked for anew.
  useEffect(() => {
    let isWanted = true;
    const show = (found: readonly ZeroStateExample[], reached: 'ready' | 'failed') => {
      if (!isWanted) return;
      setExamples(found.slice(0, SHOWN));
      setStatus(reached);
    };
    setStatus('loading');
    bridge.getZeroStateExamples(scene, 'open_new').then(
      (answer) => show(answer.examples, 'ready'),
      () => show([], 'failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [scene, batch]);

  return { examples, status, more: () => setBatch(batch + 1) };
}
