import { useEffect, useState } from 'react';
import type { PetAnimation } from '../../shared/records/pet';
import { animationOf } from './petAnimations';

const CELL = { width: 192, height: 208 };
const SHEET = { columns: 8, rows: 9 };
const SHOWN_SIZE = 0.72;

/** Plays one row of the sprite sheet. At rest it draws one picture a second and nothing between. */
export function PetSprite({
  animation,
  sheet,
  isStill = false,
  scale = 1,
}: {
  readonly animation: PetAnimation;
  /** The address of the picture. */
  readonly sheet: string;
  readonly isStill?: boolean;
  readonly scale?: number;
}) {
  const { row, frames, framesPerSecond } = animationOf(animation);
  const [frame, setFrame] = useState(0);
  useEffect(() => {
    setFrame(0);
    if (isStill) return undefined;
    const timer = setInterval(
      () => setFrame((shown) => (shown + 1) % frames),
      1000 / framesPerSecond,
    );
    return () => clearInterval(timer);
  }, [frames, framesPerSecond, isStill]);

  const unit = SHOWN_SIZE * scale;
  const width = CELL.width * unit;
  const height = CELL.height * unit;
  return (
    <div
      role="img"
      aria-label={`桌宠状态：${animation}`}
      style={{
        width,
        height,
        backgroundImage: `url("${sheet}")`,
        backgroundSize: `${width * SHEET.columns}px ${height * SHEET.rows}px`,
        // The row before may have been longer, and what lies behind the last frame is empty.
        backgroundPosition: `${-(frame % frames) * width}px ${-row * height}px`,
      }}
    />
  );
}
