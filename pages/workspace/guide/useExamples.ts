import { useState } from 'react';
import type { ZeroStateTask } from '../../../shared/records/feeds';
import type { ProjectScene } from '../../../shared/records/project';
import { bridge } from '../../bridge/bridge';
import { useReading } from '../../stores/useReading';

const SHOWN = 3;

/** Beginnings for one kind of work and one task; `more` asks for others of the same kind. */
export function useExamples(scene: ProjectScene, task: ZeroStateTask) {
  const [batch, setBatch] = useState(0);
  const { value, phase: status } = useReading(
    () => bridge.getZeroStateExamples(scene, task),
    `${scene} ${task} ${batch}`,
  );
  const examples = value?.examples.slice(0, SHOWN) ?? [];
  return { examples, status, more: () => setBatch(batch + 1) };
}

export type Examples = ReturnType<typeof useExamples>;
