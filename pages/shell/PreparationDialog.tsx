import { LOGIN_METHOD_LABELS } from '../../shared/loginMethods';
import { useLoginMethods } from '../account/useLoginMethods';
import { Button } from '../kit/Button';
import { Spinner } from '../kit/Icon';
import { ProgressBar } from '../kit/ProgressBar';
import { useAuthStore } from '../stores/authStore';

export function PreparationDialog() {
  const { state, signIn } = useAuthStore();
  const methods = useLoginMethods();
  const canSignIn = state.status === 'signed-out' || state.status === 'error';
  return (
    <div className="scrim workspace-scrim">
      <div
        className="dialog"
        role="dialog"
        aria-modal="true"
        aria-live="polite"
        aria-label="资源更新中"
      >
        <header className="dialog-head">
          <Spinner size={20} />
          <h2>资源更新中</h2>
          <p>首次打开需要更新资源，请保持应用开启。</p>
        </header>
        <div className="dialog-body">
          <p className="form-label">进度</p>
          <ProgressBar label="进度" />
        </div>
        <footer className="dialog-foot">
          {canSignIn &&
            methods.map((method, index) => (
              <Button
                key={method}
                tone={index === 0 ? 'primary' : 'plain'}
                onClick={() => void signIn(method)}
              >
                {LOGIN_METHOD_LABELS[method]}
              </Button>
            ))}
        </footer>
      </div>
    </div>
  );
}
