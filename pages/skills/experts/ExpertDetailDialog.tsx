import type { ExpertRecord } from '../../../shared/records/expert';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { useConversationStore } from '../../stores/conversationStore';
import detail from '../detail.module.css';
import { ExpertAvatar } from '../SkillMark';
import style from '../skills.module.css';
import { askToDeleteExpert } from './askToDeleteExpert';
import { expertSkillLabels, isLocal, NO_DESCRIPTION } from './expertTexts';
import { PinSwitch } from './PinSwitch';
import { startExpertConversation } from './startExpertConversation';

const SHOWN_PROMPTS = 3;

/** What an expert is for, and how to begin with them. */
export function ExpertDetailDialog({
  expert,
  onClose,
  onEdit,
}: {
  readonly expert: ExpertRecord;
  readonly onClose: () => void;
  readonly onEdit: (expert: ExpertRecord) => void;
}) {
  const skills = useConversationStore((store) => store.skills);
  const { name, description, skillNames, samplePrompts, systemPrompt } = expert;
  const labels = expertSkillLabels(expert, skills);
  const isOwn = isLocal(expert);
  const bound = skillNames.length > 0 ? ` · 绑定 ${skillNames.length} 个技能` : '';
  const start = (prompt?: string) => {
    onClose();
    startExpertConversation(expert, prompt);
  };
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={720}
      className={detail.detail}
      badge={<ExpertAvatar expert={expert} />}
      title={name}
      description={`${isOwn ? '我的专家 · 仅本机' : '官方专家'}${bound}`}
    >
      <div className={detail.about}>
        <h3>能力介绍</h3>
        <p>{description || NO_DESCRIPTION}</p>
        {labels.length > 0 && (
          <>
            <h3>擅长领域</h3>
            <p className={`wrap-tags ${style.tags}`}>
              {labels.map((label) => (
                <span key={label} className="tag">
                  {label}
                </span>
              ))}
            </p>
          </>
        )}
        {samplePrompts.length > 0 && (
          <>
            <h3>试试这样问我</h3>
            <div className={detail.asks}>
              {samplePrompts.slice(0, SHOWN_PROMPTS).map((prompt) => (
                <button key={prompt} type="button" onClick={() => start(prompt)}>
                  {prompt}
                </button>
              ))}
            </div>
          </>
        )}
        {isOwn && systemPrompt && (
          <details className={detail.setting}>
            <summary>专家设定</summary>
            <p>{systemPrompt}</p>
          </details>
        )}
      </div>
      <aside className={detail.side}>
        <Button tone="primary" onClick={() => start()}>
          开始对话
        </Button>
        <div className={detail.stay}>
          <span>在对话栏常驻</span>
          <PinSwitch expert={expert} label="在对话栏常驻" />
          <small>常驻后可在输入框的专家菜单里直接切换。</small>
        </div>
        {isOwn && (
          <div className={`row-flex ${style.acts}`}>
            <Button isSmall onClick={() => onEdit(expert)}>
              编辑
            </Button>
            <Button isSmall tone="quiet" onClick={() => askToDeleteExpert(expert)}>
              删除
            </Button>
          </div>
        )}
      </aside>
    </Dialog>
  );
}
