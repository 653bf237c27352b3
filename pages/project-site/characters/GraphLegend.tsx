import type { PaletteSlot } from '../../../shared/characterGraph';
import type { RoleFaction } from '../../../shared/records/archive';
import { colored } from '../pieces/colored';
import style from './GraphLegend.module.css';

/** What lines and colours mean. */
export function GraphLegend({
  palette,
  factions,
}: {
  readonly palette: readonly PaletteSlot[];
  readonly factions: readonly RoleFaction[];
}) {
  return (
    <div className={`fine ${style.legend}`}>
      <span>
        <i />
        正典
      </span>
      <span>
        <i className={style.isIdea} />
        构思
      </span>
      {palette.length > 0 && (
        <span className={style.palette}>
          阵营色板（预设 8 色）
          {palette.map(({ key, color, occupied }, index) => (
            <span key={color}>
              <i className={occupied ? undefined : style.isFree} style={colored(color)} />
              {occupied && (factions[index]?.label || key)}
            </span>
          ))}
        </span>
      )}
    </div>
  );
}
