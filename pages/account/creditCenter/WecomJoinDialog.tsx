import { grouped } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { Dialog, type Opening } from '../../kit/Dialog';
import styles from './tasks.module.css';

export function WecomJoinDialog({
  open,
  onOpenChange,
  points,
}: Opening & {
  readonly points: number;
}) {
  const reward = points > 0 ? ` ${grouped(points)} 算力` : '算力';
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title="微信扫码加入企业微信群"
      description={`进群后打开群里的领取链接，登录即可领取${reward}。`}
      footer={<Button onClick={() => onOpenChange(false)}>关闭</Button>}
    >
      <img
        className={styles.code}
        src="./wecom.jpg"
        alt="企业微信群二维码"
        width={160}
        height={160}
      />
    </Dialog>
  );
}
