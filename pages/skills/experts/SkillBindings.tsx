import { useState } from 'react';
import { MAX_EXPERT_SKILLS, type SkillBinding } from '../../../shared/records/expert';
import type { SkillRecord } from '../../../shared/records/skill';
import { searched } from '../../../shared/simplified';
import { SearchField } from '../../kit/SearchField';
import { Checkbox } from '../../kit/Toggle';
import { useConversationStore } from '../../stores/conversationStore';
import { skillSourceLabel } from '../../workspace/composer/skills';
import own from './experts.module.css';

const isUsable = (skill: SkillRecord): skill is SkillRecord & { readonly skillKey: string } =>
  skill.installed && (skill.availability ?? 'ready') === 'ready' && Boolean(skill.skillKey);

/** The skills that an expert works with. One that is gone stays bound until the author unbinds it. */
export function SkillBindings({
  bindings,
  onChange,
}: {
  readonly bindings: readonly SkillBinding[];
  readonly onChange: (bindings: readonly SkillBinding[]) => void;
}) {
  const [search, setSearch] = useState('');
  const usable = useConversationStore((store) => store.skills).filter(isUsable);
  const words = searched(search);
  const found = usable.filter(({ name, description }) =>
    searched(`${name} ${description}`).includes(words),
  );
  const gone = bindings.filter(
    ({ skillKey }) => !usable.some((skill) => skill.skillKey === skillKey),
  );
  const isFull = bindings.length >= MAX_EXPERT_SKILLS;
  const without = (key: string) => bindings.filter(({ skillKey }) => skillKey !== key);

  return (
    <aside className={own.binds}>
      <h3>
        关联技能 · {bindings.length}/{MAX_EXPERT_SKILLS}
      </h3>
      <p>可选，最多关联 {MAX_EXPERT_SKILLS} 个已安装的技能。</p>
      <SearchField
        label="搜索可关联技能"
        placeholder="搜索技能名称或用途"
        value={search}
        onChange={setSearch}
        clearTitle="清空搜索"
      />
      <ul>
        {found.map((skill) => {
          const { skillKey, name, description } = skill;
          const isBound = bindings.some((binding) => binding.skillKey === skillKey);
          return (
            <li key={skillKey}>
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is a button inside. */}
              <label>
                <Checkbox
                  label={name}
                  isOn={isBound}
                  disabled={!isBound && isFull}
                  onChange={(isOn) =>
                    onChange(
                      isOn ? [...bindings, { skillKey, lastKnownName: name }] : without(skillKey),
                    )
                  }
                />
                <span className="grow">
                  <b>{name}</b>
                  {description && (
                    <small className="clamp-2" title={description}>
                      {description}
                    </small>
                  )}
                </span>
                <span className="faint">{skillSourceLabel(skill)}</span>
              </label>
            </li>
          );
        })}
        {gone.map(({ skillKey, lastKnownName }) => {
          const label = `${lastKnownName}（不可用，运行时跳过）`;
          return (
            <li key={skillKey} className="faint">
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is a button inside. */}
              <label>
                <Checkbox label={label} isOn onChange={() => onChange(without(skillKey))} />
                <span className="grow">{label}</span>
              </label>
            </li>
          );
        })}
      </ul>
      {found.length === 0 && <p>{words ? '没有匹配的技能' : '暂无可关联技能'}</p>}
      {isFull && <p>已选满 {MAX_EXPERT_SKILLS} 个技能，取消一个后可选择其他技能。</p>}
      <p>需要其他社区 Skill？先在社区分类中安装，再回到这里选择。</p>
    </aside>
  );
}
