import { Plus } from 'lucide-react';
import { useState } from 'react';
import { searched } from '../../../shared/simplified';
import { Button } from '../../kit/Button';
import { PageTitle } from '../../kit/PageTitle';
import { SearchField } from '../../kit/SearchField';
import { useConversationStore } from '../../stores/conversationStore';
import { ShelfSection } from '../ShelfSection';
import style from '../skills.module.css';
import { ExpertCard } from './ExpertCard';
import { officialExperts } from './expertTexts';

const FEATURED = 3;

export interface ExpertTabProps {
  readonly onCreate: () => void;
  readonly onOpen: (id: string) => void;
}

export const NewExpertButton = ({ onCreate }: Pick<ExpertTabProps, 'onCreate'>) => (
  <Button icon={Plus} onClick={onCreate}>
    新建专家
  </Button>
);

/** The maker's experts. */
export function ExpertShelf({ onCreate, onOpen }: ExpertTabProps) {
  const experts = officialExperts(useConversationStore((store) => store.experts));
  const [search, setSearch] = useState('');
  const words = searched(search);
  const found = experts.filter(({ name, description = '' }) =>
    searched(`${name} ${description}`).includes(words),
  );
  const featured = words ? [] : found.slice(0, FEATURED);
  const others = found.slice(featured.length);
  return (
    <>
      <PageTitle title="专家" telling="选一位创作搭档，或按自己的方法建一个。">
        <NewExpertButton onCreate={onCreate} />
      </PageTitle>
      <div className={`row-flex ${style.bar}`}>
        <SearchField
          label="搜索专家"
          placeholder="搜索专家名称或描述"
          value={search}
          onChange={setSearch}
          clearTitle="清空搜索"
        />
        <span className="grow" />
        <span className="faint" role="status">
          {found.length} 个专家
        </span>
      </div>
      {featured.length > 0 && (
        <ShelfSection title="精选" telling="按官方顺序推荐的创作搭档" isFeatured>
          {featured.map((expert) => (
            <ExpertCard key={expert.id} expert={expert} isFeatured onOpen={onOpen} />
          ))}
        </ShelfSection>
      )}
      {others.length > 0 && (
        <ShelfSection title="全部专家" telling={`${others.length} 个`}>
          {others.map((expert) => (
            <ExpertCard key={expert.id} expert={expert} onOpen={onOpen} />
          ))}
        </ShelfSection>
      )}
      {found.length === 0 && (
        <div className="empty page-empty">
          <p>
            <b>{words ? '没有找到匹配的专家' : '暂无官方专家'}</b>
            {words ? '换个关键词再试。' : '你也可以创建自己的专家，按自己的方式开始。'}
          </p>
          <NewExpertButton onCreate={onCreate} />
        </div>
      )}
    </>
  );
}
