import { useEffect } from 'react';
import { bridge } from '../../bridge/bridge';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import { refreshLibrary } from './library';
import { checkRun, land, recallStop } from './runActions';
import { takeImportProgress } from './volumeActions';
import { useDraft, useWorkbench } from './workbench';

/** How often the page asks for the run that it follows, in milliseconds. */
const CHECK_EVERY = 3000;

async function openLibrary(): Promise<void> {
  const jobs = bridge.listImportJobs().catch(() => []);
  await refreshLibrary();
  const importJobs = await jobs;
  if (importJobs.length > 0) useWorkbench.setState({ importJobs });
  await land(true);
  await recallStop();
}

/** Keeps the page in step with the library, whose runs and imports go on without it. */
export function useWorkbenchLife(): void {
  const focus = useDeconstructionRunsStore((state) => state.focus);
  const { step, taskId } = useDraft('step', 'taskId');
  useEffect(() => {
    void openLibrary();
    return bridge.onBookImportProgress(takeImportProgress);
  }, []);
  useEffect(() => {
    if (focus) void land(false);
  }, [focus]);
  useEffect(() => {
    if (step !== 'running' || !taskId) return;
    void checkRun(taskId);
    const timer = setInterval(() => void checkRun(taskId), CHECK_EVERY);
    return () => clearInterval(timer);
  }, [step, taskId]);
}
