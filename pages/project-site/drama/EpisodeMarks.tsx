import { type ReviewVerdict, reviewLabel } from '../../../lib/script';
import { classes } from '../../kit/classes';
import style from './EpisodesPage.module.css';
import type { DramaEpisode } from './episodes';

/** What the files of an episode say. A file that was not read says nothing. */
export interface EpisodeProductionState {
  readonly shots?: number;
  readonly verdict?: ReviewVerdict;
}

function Mark({ isMade, text }: { readonly isMade: boolean | 'sent back'; readonly text: string }) {
  return (
    <span
      className={classes(
        'fine',
        style.mark,
        isMade === true && style.isYes,
        isMade === 'sent back' && style.isNo,
      )}
    >
      {text}
    </span>
  );
}

/** How far an episode has come. In full it also says what is still to be done. */
export function EpisodeMarks({
  production,
  state,
  isFull = false,
}: {
  readonly production: DramaEpisode | undefined;
  readonly state: EpisodeProductionState | undefined;
  readonly isFull?: boolean;
}) {
  const { script, shots } = production ?? {};
  const { verdict } = state ?? {};
  const count = state?.shots === undefined ? '' : `${state.shots} 镜`;
  const made = isFull ? `镜头意图 ${count || '已拆'}` : count || '已拆镜';
  return (
    <span className={style.marks}>
      <Mark isMade={Boolean(script)} text={script ? '剧本 已写' : '剧本 未写'} />
      <Mark isMade={Boolean(shots)} text={shots ? made : isFull ? '镜头意图 未拆' : '未拆镜'} />
      {(verdict || isFull) && (
        <Mark
          isMade={verdict === 'REJECT' ? 'sent back' : Boolean(verdict)}
          text={`审稿 ${reviewLabel(verdict)}`}
        />
      )}
    </span>
  );
}
