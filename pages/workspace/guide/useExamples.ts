import { useEffect, useState } from 'react';
import type { ZeroStateExample, ZeroStateTask } from '../../../shared/records/feeds';
import type { ProjectScene } from '../../../shared/records/project';
import { bridge } from '../../bridge/bridge';

const SHOWN = 3;

export interface Examples {
  readonly examples: readonly ZeroStateExample[];
  readonly status: 'loading' | 'ready' | 'failed';
  /** Asks for others of the same kind. */
  readonly more: () => void;
}

/** Beginnings for one kind of work and one task. */
export function useExamples(scene: ProjectScene, task: ZeroStateTask): Examples {
  const [examples, setExamples] = useState<Examples['examples']>([]);
  const [status, setStatus] = useState<Examples['status']>('loading');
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
    bridge.getZeroStateExamples(scene, task).then(
      (answer) => show(answer.examples, 'ready'),
      () => show([], 'failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [scene, task, batch]);

  return { examples, status, more: () => setBatch(batch + 1) };
}
