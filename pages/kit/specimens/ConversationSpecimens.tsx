import { ArrowUp, ChevronDown, ListEnd, Package, Paperclip, X } from 'lucide-react';
import { Button, IconButton } from '../Button';
import { Icon } from '../Icon';
import { Specimen } from './Specimen';

export function ConversationSpecimens() {
  return (
    <>
      <Specimen title="待发消息与输入框">
        <div className="queue">
          <div className="queue-row">
            <Icon of={ListEnd} size={14} />
            <span className="cut grow">检查前十二夜里父亲出现过几次</span>
            <span className="tag tag-warning">未完成</span>
            <IconButton icon={X} isSmall title="删除待发消息" />
          </div>
        </div>
        <div className="composer is-focus">
          <div className="composer-field">照这段的节奏，把庙里那场对话再压一遍</div>
          <div className="composer-bar">
            <IconButton icon={Paperclip} title="添加外部附件" />
            <IconButton icon={Package} title="打开 Skill 面板" />
            <button type="button" className="composer-pick">
              写作专家
              <Icon of={ChevronDown} size={12} />
            </button>
            <span className="grow" />
            <button type="button" className="composer-send" aria-label="发送">
              <Icon of={ArrowUp} />
            </button>
          </div>
        </div>
      </Specimen>
      <Specimen title="向作者提问">
        <section className="ask" aria-label="等待你的回复">
          <header>
            <h3 className="grow">伞柄上的名字是谁刻的？</h3>
          </header>
          <div className="ask-options">
            <button type="button" className="ask-option" aria-pressed="true">
              父亲（推荐）<span className="cut">第二十四夜揭开，前面有五处伏笔可收</span>
            </button>
            <button type="button" className="ask-option is-hover">
              老桨<span className="cut">哑巴的秘密提前亮出一半</span>
            </button>
          </div>
          <footer>
            <Button>
              取消<span className="kbd">ESC</span>
            </Button>
            <Button tone="primary">
              下一步<span className="kbd">↵</span>
            </Button>
          </footer>
        </section>
      </Specimen>
    </>
  );
}
