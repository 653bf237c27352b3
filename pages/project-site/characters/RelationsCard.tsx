import { useMemo } from 'react';
import { findDomainSectionSpec } from '../../../shared/pageViews';
import type { Option } from '../../kit/Choice';
import { Section, SectionNone } from '../../kit/Section';
import { Filters } from '../pieces/Filters';
import { type Characters, drawGraph, type GraphMode } from './graphDrawing';
import { RelationGraph } from './RelationGraph';
import style from './RelationsCard.module.css';

const MODES: readonly Option<GraphMode>[] = [
  { value: 'radial', label: '主角中心' },
  { value: 'group', label: '按阵营分组' },
];

/** The relations of the people, in one of two layouts. */
export function RelationsCard({
  characters,
  mode,
  onOpenRole,
  onChooseMode,
}: {
  readonly characters: Characters | undefined;
  readonly mode: GraphMode;
  readonly onOpenRole: (key: string) => void;
  readonly onChooseMode: (mode: GraphMode) => void;
}) {
  const drawing = useMemo(() => characters && drawGraph(characters, mode), [characters, mode]);
  return (
    <Section
      title={findDomainSectionSpec('characters', 'relations')?.label ?? '关系谱系'}
      sub="点节点看详情 · 连线带关系标注"
    >
      {characters?.roles?.length ? (
        <>
          <div className={`fine apart ${style.bar}`}>
            <Filters
              className={style.modes}
              label="选择关系图排布"
              options={MODES}
              value={mode}
              onChange={onChooseMode}
            />
            <p>节点按阵营自动配色（预设 8 色）</p>
          </div>
          {drawing ? (
            <RelationGraph
              key={mode}
              drawing={drawing}
              mode={mode}
              palette={characters.palette ?? []}
              factions={characters.factions ?? []}
              onOpenRole={onOpenRole}
            />
          ) : (
            <SectionNone>还没有关系图数据</SectionNone>
          )}
        </>
      ) : (
        <SectionNone>还没有人物关系数据</SectionNone>
      )}
    </Section>
  );
}
