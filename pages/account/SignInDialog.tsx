import { ArrowRight, Mail, MessageCircle, Smartphone } from 'lucide-react';
import { useState } from 'react';
import { LOGIN_METHOD_LABELS } from '../../shared/loginMethods';
import type { LoginMethod } from '../../shared/records/account';
import { BrandAvatar } from '../kit/BrandMark';
import { Button } from '../kit/Button';
import { Dialog } from '../kit/Dialog';
import { Icon, Spinner } from '../kit/Icon';
import { useAuthStore } from '../stores/authStore';
import { useOpening } from '../stores/quietMoment';
import { useDialogAnalytics } from '../stores/useDialogAnalytics';
import styles from './SignInDialog.module.css';
import { useLoginMethods } from './useLoginMethods';
import { useSignInPage } from './useSignInPage';

const ICONS = { wechat: MessageCircle, phone: Smartphone, email: Mail };

/** The ways to sign in. They rest while a page of the service waits in the browser. */
function Methods() {
  const { state } = useAuthStore();
  const { opening, open } = useSignInPage();
  const methods = useLoginMethods();
  const [hasGivenUp, setHasGivenUp] = useState(false);
  const isWaiting = state.status === 'signing-in' && !hasGivenUp;
  const button = (method: LoginMethod, index: number) => (
    <Button
      key={method}
      tone={index === 0 ? 'primary' : 'plain'}
      icon={ICONS[method]}
      isWide
      disabled={isWaiting}
      isBusy={opening === method}
      onClick={() => void open(method)}
    >
      {LOGIN_METHOD_LABELS[method]}
      {isWaiting ? <Spinner size={16} /> : <Icon of={ArrowRight} />}
    </Button>
  );
  return (
    <>
      <div className="sign-in">{methods.map(button)}</div>
      {state.status === 'error' && (
        <p className={styles.failure} role="alert">
          {state.error}
        </p>
      )}
      <div className={`fine apart ${styles.note}`}>
        {isWaiting ? (
          <>
            <p>请在浏览器中完成登录，完成后自动返回。</p>
            <Button tone="quiet" isSmall onClick={() => setHasGivenUp(true)}>
              重新开始
            </Button>
          </>
        ) : (
          <p>将在浏览器中安全登录，完成后自动返回。</p>
        )}
      </div>
    </>
  );
}

/** A session can end at any time. Nobody waits for the dialog then, so it comes when nobody types. */
function useIsAsking(): boolean {
  const { state, loginPromptOpen, loginPromptMessage } = useAuthStore();
  const reason = state.status === 'signed-out' ? state.reason : undefined;
  const isUnexpected = reason !== undefined && loginPromptMessage.startsWith(reason);
  return useOpening(loginPromptOpen, !isUnexpected);
}

/** Asks the author to sign in, when something needs an account. */
export function SignInDialog() {
  const { loginPromptMessage, closeLoginPrompt } = useAuthStore();
  const isAsking = useIsAsking();
  useDialogAnalytics('login', isAsking);
  return (
    <Dialog
      open={isAsking}
      onOpenChange={(open) => {
        if (!open) closeLoginPrompt();
      }}
      badge={<BrandAvatar />}
      title={<span className="brand-title">登录 Inkloom</span>}
      description={loginPromptMessage}
      width={380}
    >
      <Methods />
    </Dialog>
  );
}
