import { CircleAlert, CircleCheck, TriangleAlert, X } from 'lucide-react';
import { IconButton } from '../kit/Button';
import { Icon } from '../kit/Icon';
import { useToastStore } from '../stores/toastStore';

const kinds = {
  success: { label: '成功', icon: CircleCheck },
  warning: { label: '警告', icon: TriangleAlert },
  error: { label: '错误', icon: CircleAlert },
};

/** The short notices of all pages, the newest at the bottom. */
export function ToastViewport() {
  const { toasts, remove } = useToastStore();
  return (
    <div className="toasts" aria-live="polite" aria-atomic="false">
      {toasts.map(({ id, type, message }) => (
        <div key={id} className={`toast toast-${type}`} role="status">
          <Icon of={kinds[type].icon} />
          <span className="sr">{kinds[type].label}</span>
          <span>{message}</span>
          <IconButton icon={X} iconSize={12} title="关闭提示" onClick={() => remove(id)} />
        </div>
      ))}
    </div>
  );
}
