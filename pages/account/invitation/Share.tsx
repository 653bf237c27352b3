import { Check, Copy, QrCode } from 'lucide-react';
import { toDataURL } from 'qrcode';
import { useEffect, useRef, useState } from 'react';
import type { InvitationStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { Button, IconButton } from '../../kit/Button';
import { copySelectedText } from '../../kit/clipboard';
import { track } from '../../stores/analytics';
import { toast } from '../../stores/toastStore';
import { useReading } from '../../stores/useReading';
import styles from './invitation.module.css';
import { fillShareText } from './invitationTexts';

const COPIED_MS = 1600;

type CopyKind = 'text' | 'link';

/** Copies, and says for a moment what was copied. */
function useInviteCopy(source: string) {
  const [copied, setCopied] = useState<CopyKind>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copyInviteText = async (text: string, copyKind: CopyKind, variantId?: string) => {
    if (!text) return;
    const isCopied = await bridge.writeClipboardText(text).then(
      () => true,
      () => copySelectedText(text),
    );
    if (!isCopied) return void toast.error('复制失败，请手动复制');
    setCopied(copyKind);
    track('invite_share_copied', { copyKind, source, ...(variantId && { variantId }) });
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(undefined), COPIED_MS);
  };
  return { copied, copyInviteText };
}

function QrBlock({ inviteLink, inviteCode }: InvitationStatus) {
  const draw = () => toDataURL(inviteLink, { width: 160, margin: 1 });
  const { value: image, phase } = useReading(draw, inviteLink);
  return (
    <div className={styles.code}>
      {image && <img src={image} alt="邀请二维码" width={160} height={160} />}
      {phase === 'error' && <p role="alert">二维码生成失败</p>}
      <div>
        <strong className="num">{inviteCode}</strong>
        <p className="faint">好友扫码注册并产生算力消耗后计入进度。</p>
      </div>
    </div>
  );
}

/** The words and the link to send to friends. */
export function Share({
  status,
  source,
}: {
  readonly status: InvitationStatus;
  readonly source: string;
}) {
  const { inviteLink, copy } = status;
  const { shareCopies, defaultShareCopyId } = copy;
  const [index, setIndex] = useState(() =>
    Math.max(
      0,
      shareCopies.findIndex(({ id }) => id === defaultShareCopyId),
    ),
  );
  const [isCodeShown, setIsCodeShown] = useState(false);
  const { copied, copyInviteText } = useInviteCopy(source);
  const chosen = shareCopies[index] ?? shareCopies[0];
  const text = chosen ? fillShareText(chosen.text, status) : '';
  return (
    <section className={styles.share}>
      <h3>
        分享文案
        {shareCopies.length > 1 && (
          <button
            type="button"
            className="more"
            onClick={() => setIndex((index + 1) % shareCopies.length)}
          >
            换一句
          </button>
        )}
      </h3>
      <blockquote title={text}>{text || '正在准备邀请文案…'}</blockquote>
      <div className="row-flex">
        <Button
          tone="primary"
          className="grow"
          icon={copied === 'text' ? Check : Copy}
          disabled={!inviteLink || !text}
          onClick={() => void copyInviteText(text, 'text', chosen?.id)}
        >
          {copied === 'text' ? '已复制，去发给好友' : '复制邀请文案'}
        </Button>
        <Button
          icon={QrCode}
          aria-expanded={isCodeShown}
          onClick={() => {
            setIsCodeShown(!isCodeShown);
            if (!isCodeShown) track('invite_qr_viewed', { source });
          }}
        >
          {isCodeShown ? '收起二维码' : '二维码'}
        </Button>
      </div>
      <p className={`fine apart ${styles.link}`}>
        <span className="cut" title={inviteLink}>
          {inviteLink}
        </span>
        <IconButton
          isSmall
          icon={copied === 'link' ? Check : Copy}
          title="复制邀请链接"
          onClick={() => void copyInviteText(inviteLink, 'link')}
        />
      </p>
      {isCodeShown && <QrBlock {...status} />}
    </section>
  );
}
