import type { KeyboardEvent } from 'react';
import type { ProjectScene } from '../../../shared/records/project';
import { Field } from '../../kit/Field';
import type { ProjectCreateRequest } from '../../stores/dialogRequest';
import { ProjectTypeCards } from './ProjectTypeCards';

export interface Answer {
  readonly text: string;
  readonly scene?: ProjectScene;
}

/** An Enter that only ends the composition of a Chinese word is no answer yet. */
export const holdWhileComposing = (event: KeyboardEvent) => {
  if (event.key === 'Enter' && event.nativeEvent.isComposing) event.preventDefault();
};

/** The name and the kind of a new work, or of one whose folder is there already. */
export function ProjectForm({
  request,
  answer,
  onChange,
}: {
  readonly request: ProjectCreateRequest;
  readonly answer: Answer;
  readonly onChange: (answer: Answer) => void;
}) {
  return (
    <div className="stack">
      <ProjectTypeCards value={answer.scene} onChange={(scene) => onChange({ ...answer, scene })} />
      {request.mode === 'existing' ? (
        <p className="faint">不选类型，就由文件夹里的文稿决定。</p>
      ) : (
        <Field
          label="项目名字"
          value={answer.text}
          maxLength={40}
          autoFocus
          placeholder={answer.scene === 'short-drama' ? '例如：死亡复苏' : '例如：长篇新坑'}
          onChange={(event) => onChange({ ...answer, text: event.target.value })}
          onKeyDown={holdWhileComposing}
        />
      )}
    </div>
  );
}
