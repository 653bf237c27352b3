import { BrandMark } from '../kit/BrandMark';
import { Button } from '../kit/Button';

const reload = () => {
  if (window.inkloomShell) void window.inkloomShell.reload();
  else location.reload();
};

/** Stands in for the pages when something in them went wrong that nobody had foreseen. */
export const BrokenInterface = () => (
  <main className="empty no-project">
    <BrandMark size={48} />
    <div role="alert">
      <h1>界面出错了</h1>
      <p>写下的内容都已保存在这台电脑上，重新载入后可以接着写。</p>
    </div>
    <div className="row">
      <Button tone="primary" autoFocus onClick={reload}>
        重新载入
      </Button>
    </div>
  </main>
);
