import type { ReactNode } from 'react';
import type { ExpertRecord } from '../../../shared/records/expert';
import { Button } from '../../kit/Button';
import { PageTitle } from '../../kit/PageTitle';
import { Section } from '../../kit/Section';
import { useConversationStore } from '../../stores/conversationStore';
import { maxPinnedExperts } from '../../stores/expertPins';
import { ExpertAvatar } from '../SkillMark';
import style from '../skills.module.css';
import { askToDeleteExpert } from './askToDeleteExpert';
import { type ExpertTabProps, NewExpertButton } from './ExpertShelf';
import own from './experts.module.css';
import { localExperts, pinList } from './expertTexts';
import { PinSwitch } from './PinSwitch';

function ExpertRow({
  expert,
  className,
  onOpen,
  children,
}: {
  readonly expert: ExpertRecord;
  readonly className?: string;
  readonly onOpen: ExpertTabProps['onOpen'];
  readonly children: ReactNode;
}) {
  return (
    <li className={className}>
      <ExpertAvatar expert={expert} />
      <span className="grow">
        <button type="button" onClick={() => onOpen(expert.id)}>
          {expert.name}
        </button>
        <small className="cut">{expert.description || '暂无描述'}</small>
      </span>
      {children}
    </li>
  );
}

/** Who stands in the composer's menu, and whom the author wrote. */
export function MyExperts({
  onCreate,
  onOpen,
  onEdit,
}: ExpertTabProps & { readonly onEdit: (expert: ExpertRecord) => void }) {
  const experts = useConversationStore((store) => store.experts);
  const pinnedIds = useConversationStore((store) => store.pinnedExpertIds);
  const listed = pinList(experts, pinnedIds);
  const written = localExperts(experts);
  return (
    <>
      <PageTitle title="我的专家" telling="管理对话栏常驻与本地专家。">
        <NewExpertButton onCreate={onCreate} />
      </PageTitle>
      <Section
        title="对话栏常驻"
        sub="只把常用的放进输入框菜单"
        beside={
          <span className="num muted end">
            {listed.filter(({ id }) => pinnedIds.includes(id)).length} / {maxPinnedExperts}
          </span>
        }
      >
        <ul className={own.pins}>
          {listed.map((expert) => (
            <ExpertRow key={expert.id} expert={expert} onOpen={onOpen}>
              <PinSwitch expert={expert} label={`${expert.name} 在对话栏常驻`} />
            </ExpertRow>
          ))}
        </ul>
        <p className="section-none">
          最多常驻 {maxPinnedExperts} 位；当前选中的专家始终可用，取消常驻不会中断正在进行的对话。
        </p>
      </Section>
      <Section
        title="我的自定义专家"
        sub="只在本机保存"
        beside={<span className="num muted end">{written.length}</span>}
      >
        <ul className={style.rows}>
          {written.map((expert) => (
            <ExpertRow key={expert.id} expert={expert} className={style.row} onOpen={onOpen}>
              <Button tone="quiet" isSmall onClick={() => onEdit(expert)}>
                编辑
              </Button>
              <Button tone="quiet" isSmall onClick={() => askToDeleteExpert(expert)}>
                删除
              </Button>
            </ExpertRow>
          ))}
        </ul>
        {written.length === 0 && (
          <div className="empty">
            <p>还没有自己的专家</p>
            <NewExpertButton onCreate={onCreate} />
          </div>
        )}
      </Section>
    </>
  );
}
