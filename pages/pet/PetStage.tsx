import { MoveDiagonal2 } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { PetRunContext } from '../../shared/records/pet';
import { BrandMark } from '../kit/BrandMark';
import { Icon } from '../kit/Icon';
import { PetChat } from './PetChat';
import { PetSprite } from './PetSprite';
import style from './pet.module.css';
import { useCompanion } from './useCompanion';
import { usePetPointer } from './usePetPointer';
import { useInnerSize, usePetSheet, usePetState } from './usePetState';

function RunCard({ projectName, title }: PetRunContext) {
  const [work, run] = [projectName || 'Inkloom', title || '当前 run'];
  return (
    <div className={style.run}>
      <p title={`${work} / ${run}`}>
        <b className="cut">{work}</b>
        <span className="cut">{run}</span>
      </p>
    </div>
  );
}

/** The pet: how the run is going, or what the companion said last. */
export function PetStage() {
  const { animation, run } = usePetState();
  const sheet = usePetSheet();
  const companion = useCompanion();
  const { scale, running, handle, listeners } = usePetPointer(useInnerSize(), companion.open);
  if (companion.isOpen) return <PetChat companion={companion} />;

  const lastWords = companion.messages
    .findLast(({ role, bubbles }) => role === 'assistant' && bubbles.length > 0)
    ?.bubbles.at(-1);
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  return (
    <main className={style.stage} {...listeners}>
      <div className={style.pet} style={{ '--scale': scale } as CSSProperties}>
        {lastWords ? (
          <p className={style.says} title="点我聊天">
            {lastWords}
          </p>
        ) : (
          run && <RunCard {...run} />
        )}
        {sheet ? (
          <PetSprite
            animation={running ?? animation}
            sheet={sheet}
            isStill={isStill}
            scale={scale}
          />
        ) : (
          <span className={style.fallback}>
            <BrandMark />
          </span>
        )}
      </div>
      {handle && (
        <button
          type="button"
          className={style.handle}
          aria-label="调整桌宠大小"
          title="调整大小"
          style={{ left: handle.x, top: handle.y }}
        >
          <Icon of={MoveDiagonal2} />
        </button>
      )}
    </main>
  );
}
