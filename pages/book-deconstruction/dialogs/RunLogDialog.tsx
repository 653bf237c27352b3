import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { MarkdownText } from '../../reading/MarkdownText';
import { textLinks } from '../../reading/textLinks';
import style from './dialogs.module.css';

/** What a command has printed may hold words of the book: nothing of it is asked of the web. */
const components = textLinks('');

export function RunLogDialog({
  title,
  text,
  onClose,
}: {
  readonly title: string;
  readonly text: string | undefined;
  readonly onClose: () => void;
}) {
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={680}
      className="dialog-tall"
      badge={<small className={style.eyebrow}>拆解</small>}
      title={title}
      description="这次运行的真实记录，按批追加。"
      footer={
        <>
          <span className={`grow fine ${style.foot}`}>运行日志 · 来自本次运行的记录</span>
          <Button onClick={onClose}>关闭</Button>
        </>
      }
    >
      {text === undefined ? (
        <p role="status">正在读取运行日志…</p>
      ) : (
        <div className={style.log}>
          <MarkdownText text={text} components={components} />
        </div>
      )}
    </Dialog>
  );
}
