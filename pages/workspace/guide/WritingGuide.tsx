import { useState } from 'react';
import type { ZeroStateLabels, ZeroStateTask } from '../../../shared/records/feeds';
import type { ProjectScene } from '../../../shared/records/project';
import { bridge } from '../../bridge/bridge';
import { Tabs } from '../../kit/Tabs';
import { track } from '../../stores/analytics';
import { takeGuidePrompt } from '../../stores/guidePrompt';
import { useReading } from '../../stores/useReading';
import { Cases, CasesHead } from './Cases';
import style from './guide.module.css';
import { caseIdOf, guideTasks } from './tasks';
import { useExamples } from './useExamples';

const noLabels: ZeroStateLabels = { labels: {} };

/** Beginnings for an author who faces an empty sheet, by what is to be done. */
export function WritingGuide({ scene }: { readonly scene: ProjectScene }) {
  const [task, setTask] = useState<ZeroStateTask>('open_new');
  const { value: labels = noLabels } = useReading(
    () => bridge.getZeroStateLabels(scene),
    '',
    scene,
  );
  const tasks = guideTasks(scene, labels);
  const { examples, status, more } = useExamples(scene, task);
  const needsScript = scene === 'short-drama' && (task === 'outline' || task === 'continue');
  return (
    <section className="guide" aria-label="写作引导">
      <CasesHead
        status={status}
        onMore={() => {
          track('case_clicked', { action: 'refresh', scene, source: 'draft' });
          more();
        }}
      />
      <Tabs
        className={style.tasks}
        label="任务类型"
        tabs={tasks}
        value={task}
        onChange={(taskId) => {
          track('task_selected', { taskId, scene, source: 'draft' });
          setTask(taskId);
        }}
      >
        {needsScript && (
          <p className={`fine ${style.status}`}>（这一步需要你自己上传或粘贴剧本）</p>
        )}
        <Cases
          examples={examples}
          status={status}
          onChoose={({ text, prompt, expertAlias }) => {
            const caseId = caseIdOf(text);
            track('case_clicked', { caseId, action: 'select', scene, source: 'draft' });
            takeGuidePrompt(prompt, expertAlias);
          }}
        />
      </Tabs>
    </section>
  );
}
