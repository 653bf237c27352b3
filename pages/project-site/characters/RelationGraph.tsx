import { Minus, Plus } from 'lucide-react';
import { memo, useRef } from 'react';
import type { PaletteSlot } from '../../../shared/characterGraph';
import type { RoleFaction } from '../../../shared/records/archive';
import { Button, IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { colored } from '../pieces/colored';
import { GraphLegend } from './GraphLegend';
import type { DrawnFaction, DrawnPerson, GraphDrawing, GraphMode } from './graphDrawing';
import type { Label } from './graphLabels';
import style from './RelationGraph.module.css';
import { useGraphView } from './useGraphView';

type OpenRole = (key: string) => void;

function Person({
  person: { key, name, label, kind, box, color },
  onOpenRole,
}: {
  readonly person: DrawnPerson;
  readonly onOpenRole: OpenRole;
}) {
  const { x, y, w, h } = box;
  return (
    <g
      className={classes(
        style.person,
        kind === 'lead' && style.isLead,
        kind === 'idea' && style.isIdea,
      )}
      style={colored(color)}
    >
      <rect x={x} y={y} width={w} height={h} rx={10} />
      <foreignObject x={x} y={y} width={w} height={h}>
        <button type="button" className="cut" aria-label={label} onClick={() => onOpenRole(key)}>
          {name}
        </button>
      </foreignObject>
    </g>
  );
}

function Faction({
  faction: { title, box, color, people },
  onOpenRole,
}: {
  readonly faction: DrawnFaction;
  readonly onOpenRole: OpenRole;
}) {
  return (
    <g className={style.faction} style={colored(color)}>
      <rect x={box.x} y={box.y} width={box.w} height={box.h} rx={13} />
      <text x={box.x + 14} y={box.y + 16}>
        {title}
      </text>
      {people.map((person) => (
        <Person key={person.key} person={person} onOpenRole={onOpenRole} />
      ))}
    </g>
  );
}

function RelationName({ label: { text, box, isUpright, isIdea } }: { readonly label: Label }) {
  return (
    <foreignObject x={box.x} y={box.y} width={box.w} height={box.h} className={style.relation}>
      <div className={classes(style.label, isUpright && style.isUpright, isIdea && style.isIdea)}>
        <span className="cut">{text}</span>
      </div>
    </foreignObject>
  );
}

/** Moving the graph must not draw it anew. */
const Drawing = memo(function Drawing({
  drawing: { lines, labels, factions, people },
  onOpenRole,
}: {
  readonly drawing: GraphDrawing;
  readonly onOpenRole: OpenRole;
}) {
  return (
    <>
      {lines.map(({ path, isIdea }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no state, and two may coincide.
        <path key={index} className={classes(style.line, isIdea && style.isIdea)} d={path} />
      ))}
      {factions.map((faction) => (
        <Faction key={faction.key} faction={faction} onOpenRole={onOpenRole} />
      ))}
      {labels.map((label, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above.
        <RelationName key={index} label={label} />
      ))}
      {people.map((person) => (
        <Person key={person.key} person={person} onOpenRole={onOpenRole} />
      ))}
    </>
  );
});

const NAMES: Readonly<Record<GraphMode, string>> = {
  radial: '人物关系图 · 主角中心',
  group: '人物关系图 · 按阵营分组',
};

/** Who stands to whom. Another layout is another graph, with a view of its own. */
export function RelationGraph({
  drawing,
  mode,
  palette,
  factions,
  onOpenRole,
}: {
  readonly drawing: GraphDrawing;
  readonly mode: GraphMode;
  readonly palette: readonly PaletteSlot[];
  readonly factions: readonly RoleFaction[];
  readonly onOpenRole: OpenRole;
}) {
  const frame = useRef<HTMLDivElement>(null);
  const { view, isDragging, zoom, reset, handlers } = useGraphView(frame);
  const { x, y, scale } = view;
  return (
    <>
      <div className={style.graph}>
        <div
          ref={frame}
          className={classes(style.view, isDragging && style.isDragging)}
          {...handlers}
        >
          {/* biome-ignore lint/a11y/useSemanticElements: no other element draws. */}
          <svg
            viewBox={`0 0 980 ${drawing.height}`}
            role="group"
            aria-label={NAMES[mode]}
            style={{ transform: `translate(${x}px, ${y}px) scale(${scale})` }}
          >
            <Drawing drawing={drawing} onOpenRole={onOpenRole} />
          </svg>
        </div>
        <div className={style.tools}>
          <p>滚轮或按钮缩放 · 拖动查看移动 · 双击复位</p>
          <IconButton icon={Minus} title="缩小" isSmall onClick={() => zoom(-1)} />
          <output className="num">{Math.round(scale * 100)}%</output>
          <IconButton icon={Plus} title="放大" isSmall onClick={() => zoom(1)} />
          <Button tone="quiet" isSmall onClick={reset}>
            重置
          </Button>
        </div>
      </div>
      <GraphLegend palette={palette} factions={factions} />
    </>
  );
}
