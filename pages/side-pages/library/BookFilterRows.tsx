import { type ReactNode, useState } from 'react';
import { platformLabel } from '../../../shared/platformLabel';
import type { RankFacets } from '../../../shared/records/rankedBook';
import { Button } from '../../kit/Button';
import { SearchField } from '../../kit/SearchField';
import style from './library.module.css';
import type { BookFilters } from './rankedBooks';

const RANKS = [
  ['new', '新书榜'],
  ['rising', '飙升榜'],
  ['finished', '完结榜'],
  ['favorite', '收藏榜'],
] as const;

const CHANNELS = [
  ['male', '男频'],
  ['female', '女频'],
] as const;

/** One way to narrow the shelf. Its first button lifts it again. */
function Row<Value extends string>({
  label,
  value,
  options,
  onChange,
}: {
  readonly label: string;
  readonly value?: Value;
  readonly options: readonly (readonly [Value, string])[];
  readonly onChange: (value?: Value) => void;
}) {
  const choice = (name: string, option?: Value): ReactNode => (
    <button
      key={option ?? ''}
      type="button"
      aria-pressed={value === option}
      onClick={() => onChange(option)}
    >
      {name}
    </button>
  );
  return (
    <div className={style.choose}>
      <span className="fine">{label}</span>
      <fieldset className="filters" aria-label={label}>
        {choice('全部')}
        {options.map(([option, name]) => choice(name, option))}
      </fieldset>
    </div>
  );
}

export function BookFilterRows({
  facets,
  filters,
  onChange,
}: {
  readonly facets?: RankFacets;
  readonly filters: BookFilters;
  readonly onChange: (change: BookFilters) => void;
}) {
  const [words, setWords] = useState('');
  const { channel, rankType, category, platform } = filters;
  // Both channels may have a category of the same name.
  const categories = new Set(
    facets?.categories
      .filter((known) => !channel || known.channel === channel)
      .map(({ value }) => value),
  );
  return (
    <div className={style.chooses}>
      <Row
        label="频道"
        value={channel}
        options={CHANNELS}
        onChange={(value) => onChange({ channel: value, category: undefined })}
      />
      <Row
        label="榜单"
        value={rankType}
        options={RANKS}
        onChange={(value) => onChange({ rankType: value })}
      />
      <Row
        label="赛道"
        value={category}
        options={[...categories].map((value) => [value, value])}
        onChange={(value) => onChange({ category: value })}
      />
      <Row
        label="平台"
        value={platform}
        options={(facets?.platforms ?? []).map(({ value }) => [value, platformLabel(value)])}
        onChange={(value) => onChange({ platform: value })}
      />
      <form
        className={style.search}
        onSubmit={(event) => {
          event.preventDefault();
          onChange({ q: words.trim() || undefined });
        }}
      >
        <SearchField label="搜索书名或作者" value={words} onChange={setWords} />
        <Button type="submit">搜索</Button>
      </form>
    </div>
  );
}
