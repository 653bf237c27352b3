import { TriangleAlert } from 'lucide-react';
import { type FormEvent, useId, useRef, useState } from 'react';
import { Button } from '../kit/Button';
import { Dialog } from '../kit/Dialog';
import { Icon } from '../kit/Icon';
import type { DialogRequest, PromptRequest } from '../stores/dialogRequest';
import { errorText } from '../stores/errorText';
import { useOpening } from '../stores/quietMoment';
import { toast } from '../stores/toastStore';
import { useDialogAnalytics } from '../stores/useDialogAnalytics';
import { type Answer, holdWhileComposing, ProjectForm } from './newProject/ProjectForm';

export interface DialogRequestHostProps {
  readonly request: DialogRequest | null;
  readonly onOpenChange: (isOpen: boolean) => void;
}

/** Shows what a store or a screen asks of the author, and hands the answer back. */
export function DialogRequestHost({ request: wanted, onOpenChange }: DialogRequestHostProps) {
  const { askedAt } = wanted ?? {};
  const isOpen = useOpening(wanted, askedAt === undefined, { since: askedAt });
  const request = isOpen ? wanted : null;
  // The dialog fades out with its words, and its end is reported under its kind. What was typed into
  // one request is not for the next, even when both ask the same.
  const [{ shown, round }, setShown] = useState({ shown: request, round: 0 });
  if (request && request !== shown) setShown({ shown: request, round: round + 1 });
  const latest = useRef(request);
  latest.current = request;
  useDialogAnalytics(shown ? dialogKindOf(shown.title) : undefined, request !== null);

  if (!shown) return null;
  return (
    <RequestDialog
      key={round}
      request={shown}
      isOpen={request !== null}
      onDismiss={() => onOpenChange(false)}
      // What was confirmed may have asked something new, such as a notice that it failed.
      onDone={() => latest.current === shown && onOpenChange(false)}
    />
  );
}

export function dialogKindOf(title: string): string | undefined {
  if (/新建项目|新建空白项目|打开本地文件夹/.test(title)) return 'project_form';
  return title.includes('删除') ? 'delete_confirm' : undefined;
}

const initialAnswer = (request: DialogRequest): Answer => ({
  text: request.kind === 'prompt' ? request.value : request.kind === 'confirm' ? '' : request.name,
  scene: request.kind === 'project-create' ? request.scene : undefined,
});

/** What the request's action waits for; nothing while the answer is not complete. */
function confirmation(request: DialogRequest, { text, scene }: Answer) {
  const trimmed = text.trim();
  switch (request.kind) {
    case 'confirm':
      return () => request.onConfirm();
    case 'prompt':
      return trimmed || request.allowEmpty ? () => request.onConfirm(trimmed) : undefined;
    case 'project-create':
      return trimmed || request.mode === 'existing'
        ? () => request.onConfirm({ name: trimmed, scene })
        : undefined;
  }
}

function RequestDialog({
  request,
  isOpen,
  onDismiss,
  onDone,
}: {
  readonly request: DialogRequest;
  readonly isOpen: boolean;
  readonly onDismiss: () => void;
  readonly onDone: () => void;
}) {
  const [answer, setAnswer] = useState(() => initialAnswer(request));
  const [isBusy, setIsBusy] = useState(false);
  const formId = useId();
  const isDestructive = request.kind === 'confirm' && request.destructive;
  const alternative = request.kind === 'confirm' ? request.alternative : undefined;

  const carryOut = async (act?: () => void | Promise<void>) => {
    if (!act || isBusy) return;
    setIsBusy(true);
    try {
      await act();
      onDone();
    } catch (error) {
      toast.error(errorText(error, '没有成功，请稍后重试。'));
    } finally {
      setIsBusy(false);
    }
  };
  const confirm = (event: FormEvent) => {
    event.preventDefault();
    void carryOut(confirmation(request, answer));
  };

  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onDismiss()}
      title={request.title}
      description={request.description}
      badge={
        isDestructive && (
          <span className="dialog-badge">
            <Icon of={TriangleAlert} />
          </span>
        )
      }
      // A click beside it must not cost a text of several lines.
      isBlocking={request.kind === 'prompt' && request.multiline && answer.text !== request.value}
      hasCloseButton={!request.hideCancel}
      width={request.kind === 'project-create' ? 520 : undefined}
      footer={
        <>
          {!request.hideCancel && (
            <Button onClick={onDismiss} disabled={isBusy}>
              {request.cancelText ?? '取消'}
            </Button>
          )}
          {alternative && (
            <Button onClick={() => carryOut(alternative.onChoose)} disabled={isBusy}>
              {alternative.text}
            </Button>
          )}
          <Button
            type="submit"
            form={formId}
            autoFocus={Boolean(alternative)}
            tone={isDestructive ? 'danger' : 'primary'}
            disabled={isBusy}
            isBusy={isBusy}
          >
            {isBusy ? '处理中' : (request.confirmText ?? '确认')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={confirm}>
        {request.kind === 'prompt' && (
          <PromptField
            request={request}
            text={answer.text}
            onChange={(text) => setAnswer({ ...answer, text })}
          />
        )}
        {request.kind === 'project-create' && (
          <ProjectForm request={request} answer={answer} onChange={setAnswer} />
        )}
      </form>
    </Dialog>
  );
}

function PromptField({
  request,
  text,
  onChange,
}: {
  readonly request: PromptRequest;
  readonly text: string;
  readonly onChange: (text: string) => void;
}) {
  const id = useId();
  const field = {
    id,
    value: text,
    placeholder: request.placeholder,
    maxLength: request.maxLength,
    autoFocus: true,
  };
  return (
    <div className="form-row">
      <label className="form-label" htmlFor={id}>
        {request.label}
      </label>
      {request.multiline ? (
        <textarea
          className="textarea"
          {...field}
          onChange={(event) => onChange(event.target.value)}
        />
      ) : (
        <input
          className="input"
          {...field}
          // A new name mostly takes the place of the old one.
          onFocus={({ target }) => target.select()}
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={holdWhileComposing}
        />
      )}
      {request.maxLength && (
        <div className="form-foot">
          <span />
          <span className="num">
            {text.length}/{request.maxLength}
          </span>
        </div>
      )}
    </div>
  );
}
