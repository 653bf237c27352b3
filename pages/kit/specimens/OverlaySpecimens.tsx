import { CircleAlert, CircleCheck, FileDiff, Folder, Pencil, Pin, Trash2, X } from 'lucide-react';
import { useState } from 'react';
import { Button, IconButton } from '../Button';
import { Dialog } from '../Dialog';
import { Icon } from '../Icon';
import { Menu, MenuChoice, MenuItem, MenuLabel, MenuSeparator } from '../Menu';
import { ProgressBar } from '../ProgressBar';
import { Specimen } from './Specimen';
import styles from './specimens.module.css';

const nothing = () => {};

function LiveOverlays() {
  const [isOpen, setIsOpen] = useState(false);
  const [expert, setExpert] = useState('writer');
  return (
    <Specimen title="打开看看" width={3}>
      <div className={styles.wrap}>
        <Menu trigger={<Button>对话菜单</Button>}>
          <MenuLabel>对话</MenuLabel>
          <MenuItem icon={Pin} onSelect={nothing}>
            置顶对话
          </MenuItem>
          <MenuItem icon={Folder} disabled onSelect={nothing}>
            打开文件夹
          </MenuItem>
          <MenuSeparator />
          <MenuChoice
            value={expert}
            onChange={setExpert}
            options={[
              { value: 'writer', label: '写作专家', end: '标准' },
              { value: 'free', label: '自由模式' },
            ]}
          />
          <MenuSeparator />
          <MenuItem icon={Trash2} isDanger onSelect={() => setIsOpen(true)}>
            删除对话
          </MenuItem>
        </Menu>
        <Button onClick={() => setIsOpen(true)}>对话框</Button>
        <Dialog
          open={isOpen}
          onOpenChange={setIsOpen}
          title="删除对话"
          description="确定删除「第十二夜 卖伞人」吗？"
          footer={
            <Button tone="danger" onClick={() => setIsOpen(false)}>
              删除
            </Button>
          }
        />
      </div>
    </Specimen>
  );
}

export function OverlaySpecimens() {
  return (
    <>
      <LiveOverlays />
      <Specimen title="菜单" width={4}>
        <div className="menu">
          <div className="menu-label">对话</div>
          <div className="menu-item">
            <Icon of={Pin} />
            置顶对话
          </div>
          <div className="menu-item is-hover">
            <Icon of={Pencil} />
            重命名对话
          </div>
          <div className="menu-item is-disabled" aria-disabled="true">
            <Icon of={Folder} />
            打开文件夹
          </div>
          <div className="menu-sep" />
          <div className="menu-item is-danger">
            <Icon of={Trash2} />
            删除对话
          </div>
        </div>
      </Specimen>
      <Specimen title="对话框与提示" width={8}>
        <div className={styles.stack}>
          <div className="dialog">
            <header className="dialog-head">
              <h2>撤销本次文件变更</h2>
              <p>
                将尝试撤销这条回复对 2
                个文件的本地修改。若文件已被之后的操作改动，会自动跳过以避免覆盖新内容。
              </p>
            </header>
            <footer className="dialog-foot">
              <Button>取消</Button>
              <Button tone="danger">撤销</Button>
            </footer>
          </div>
          <div className={styles.wrap}>
            <div className="toast toast-success">
              <Icon of={CircleCheck} />
              感谢反馈，我们会尽快排查
              <IconButton icon={X} iconSize={12} title="关闭提示" />
            </div>
            <div className="toast toast-error">
              <Icon of={CircleAlert} />
              当前环境暂不支持朗读。
              <IconButton icon={X} iconSize={12} title="关闭提示" />
            </div>
            <span className="tooltip">
              停止任务<span>⌘.</span>
            </span>
          </div>
        </div>
      </Specimen>
      <Specimen title="拖放与分隔" width={4}>
        <div className={styles.stage}>
          <div className="drop-veil" style={{ right: '50%' }} />
          <i className="handle is-hover" style={{ left: '75%' }} />
        </div>
      </Specimen>
      <Specimen title="加载">
        <div className={styles.stack}>
          <i className="skeleton" style={{ width: '50%', height: 18 }} />
          <i className="skeleton" />
          <i className="skeleton" style={{ width: '66%' }} />
          <ProgressBar label="进度" percent={40} />
        </div>
      </Specimen>
      <Specimen title="空与错误">
        <div className="empty">
          <Icon of={FileDiff} size={24} />
          <p>还没有可审查的文件变更。</p>
          <Button isSmall>重试</Button>
        </div>
      </Specimen>
    </>
  );
}
