import { Minus, Plus } from 'lucide-react';
import { type CSSProperties, memo, useRef } from 'react';
import { GRAPH_VIEW_WIDTH, middleOf, type PaletteSlot } from '../../../shared/characterGraph';
import type { RoleFaction } from '../../../shared/records/archive';
import { Button, IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { colored } from '../pieces/colored';
import { usePanelWidthTier } from '../pieces/widthTier';
import { GraphLegend } from './GraphLegend';
import type { DrawnFaction, DrawnPerson, GraphDrawing, GraphMode } from './graphDrawing';
import { cutTo, type Label } from './graphLabels';
import style from './RelationGraph.module.css';
import { useGraphView } from './useGraphView';

const TYPE_SIZE = 12.5;
/** Outside of the groups the lead's name is set larger. */
const LEAD_SIZE = 15;
/** A narrower panel scrolls the drawing. */
const LEAST_WIDTH = 520;
const CARD_EDGE = 6;
const TITLE_EDGE = 14;

type OpenRole = (key: string) => void;

function Person({
  person: { key, name, label, kind, box, color },
  em,
  onOpenRole,
}: {
  readonly person: DrawnPerson;
  readonly em: number;
  readonly onOpenRole: OpenRole;
}) {
  const middle = middleOf(box);
  const shown = cutTo(name, (box.w - CARD_EDGE) / em);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing has no buttons of its own.
    <g
      className={classes(
        style.person,
        kind === 'lead' && style.isLead,
        kind === 'idea' && style.isIdea,
      )}
      style={colored(color)}
      role="button"
      tabIndex={0}
      aria-label={label}
      onClick={() => onOpenRole(key)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return;
        event.preventDefault();
        onOpenRole(key);
      }}
    >
      <rect x={box.x} y={box.y} width={box.w} height={box.h} rx={10} />
      {shown !== name && <title>{name}</title>}
      <text x={middle.x} y={middle.y}>
        {shown}
      </text>
    </g>
  );
}

function Faction({
  faction: { title, box, color, people },
  em,
  onOpenRole,
}: {
  readonly faction: DrawnFaction;
  readonly em: number;
  readonly onOpenRole: OpenRole;
}) {
  const shown = cutTo(title, (box.w - 2 * TITLE_EDGE) / em);
  return (
    <g className={style.faction} style={colored(color)}>
      <rect x={box.x} y={box.y} width={box.w} height={box.h} rx={13} />
      <text x={box.x + TITLE_EDGE} y={box.y + 14}>
        {shown !== title && <title>{title}</title>}
        {shown}
      </text>
      {people.map((person) => (
        <Person key={person.key} person={person} em={em} onOpenRole={onOpenRole} />
      ))}
    </g>
  );
}

function RelationName({
  label: { text, box, isUpright, isIdea },
  em,
}: {
  readonly label: Label;
  readonly em: number;
}) {
  const { x, y } = middleOf(box);
  return (
    <text
      className={classes(style.label, isUpright && style.isUpright, isIdea && style.isIdea)}
      x={x}
      y={y}
    >
      {isUpright ? text : cutTo(text, box.w / em)}
    </text>
  );
}

/** Moving the graph must not draw it anew. */
const Drawing = memo(function Drawing({
  drawing: { lines, labels, factions, people },
  em,
  onOpenRole,
}: {
  readonly drawing: GraphDrawing;
  /** What a character takes, in units of the drawing. */
  readonly em: number;
  readonly onOpenRole: OpenRole;
}) {
  return (
    <>
      {lines.map(({ path, isIdea }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no state, and two may coincide.
        <path key={index} className={classes(style.line, isIdea && style.isIdea)} d={path} />
      ))}
      {labels.map((label, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above.
        <RelationName key={index} label={label} em={em} />
      ))}
      {factions.map((faction) => (
        <Faction key={faction.key} faction={faction} em={em} onOpenRole={onOpenRole} />
      ))}
      {people.map((person) => (
        <Person
          key={person.key}
          person={person}
          em={person.kind === 'lead' ? (em * LEAD_SIZE) / TYPE_SIZE : em}
          onOpenRole={onOpenRole}
        />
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
  const canvas = useRef<HTMLDivElement>(null);
  const { width } = usePanelWidthTier(canvas);
  // In whole units: while the panel is dragged wider, the names need not be cut anew at every pixel.
  const em = Math.ceil((TYPE_SIZE * GRAPH_VIEW_WIDTH) / Math.max(width, LEAST_WIDTH));
  const { scale, isDragging, zoom, reset, handlers } = useGraphView(frame, canvas);
  return (
    <>
      <div className={style.graph}>
        <div
          ref={frame}
          className={classes(style.view, isDragging && style.isDragging)}
          {...handlers}
        >
          <div
            ref={canvas}
            className={style.canvas}
            style={{ '--height': drawing.height } as CSSProperties}
          >
            {/* biome-ignore lint/a11y/useSemanticElements: no other element draws. */}
            <svg
              viewBox={`0 0 ${GRAPH_VIEW_WIDTH} ${drawing.height}`}
              role="group"
              aria-label={NAMES[mode]}
            >
              <Drawing drawing={drawing} em={em} onOpenRole={onOpenRole} />
            </svg>
          </div>
        </div>
        <div className={`fine ${style.tools}`}>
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
