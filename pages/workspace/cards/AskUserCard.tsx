import { Check, ChevronLeft, ChevronRight, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import type {
  AskUserAnswer,
  AskUserOption,
  AskUserQuestion,
  QuestionAnswer,
  RunEvent,
} from '../../../shared/records/runEvent';
import { Button, IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './AskUserCard.module.css';
import { OptionCarousel } from './OptionCarousel';
import {
  type AnswerDraft,
  type AskUserRequest,
  answerSummary,
  askUserFreeformLimit,
  askUserTextLimit,
  buildAskUserAnswer,
  dismissedAnswer,
  draftOf,
  latestAskUserRequest,
} from './questions';
import { usePendingQuestionVisible } from './usePendingQuestionVisible';

export interface AskUserCardProps {
  readonly events: readonly RunEvent[];
  /** Answers whether the run took the answers. */
  readonly onAnswer: (requestId: string, answers: readonly QuestionAnswer[]) => Promise<boolean>;
}

/** The agent's questions, in the composer's place while the run waits for them. */
export function AskUserCard({ events, onAnswer }: AskUserCardProps) {
  const request = latestAskUserRequest(events);
  const isVisible = usePendingQuestionVisible(events);
  if (!request || !isVisible) return null;
  return <QuestionCard key={request.requestId} request={request} onAnswer={onAnswer} />;
}

const toggle = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];

const everyAnswer = (
  drafts: ReadonlyMap<string, AskUserAnswer>,
  questions: readonly AskUserQuestion[],
) => questions.map(({ id }) => ({ questionId: id, answer: drafts.get(id) ?? dismissedAnswer }));

/** How far the author has come with the questions of a request. */
interface Answering {
  readonly index: number;
  readonly answers: ReadonlyMap<string, AskUserAnswer>;
  readonly draft: AnswerDraft;
}

/** By request: whoever looks into another conversation finds half an answer again. */
const unfinished = new Map<string, Answering>();

function useAnswering(requestId: string) {
  const [answering, setAnswering] = useState<Answering>(
    unfinished.get(requestId) ?? { index: 0, answers: new Map(), draft: draftOf(undefined) },
  );
  const change = (next: Partial<Answering>) => {
    const changed = { ...answering, ...next };
    unfinished.set(requestId, changed);
    setAnswering(changed);
  };
  return [answering, change] as const;
}

function QuestionCard({
  request: { requestId, questions },
  onAnswer,
}: {
  readonly request: AskUserRequest;
  readonly onAnswer: AskUserCardProps['onAnswer'];
}) {
  const [{ index, answers, draft }, change] = useAnswering(requestId);
  const [submitted, setSubmitted] = useState<readonly QuestionAnswer[]>();
  const [isRefused, setIsRefused] = useState(false);
  const question = questions[index];
  const isLast = index === questions.length - 1;
  const isActive = !submitted && !isRefused;
  const current = question && buildAskUserAnswer(question, draft);

  const send = async (list: readonly QuestionAnswer[]) => {
    setSubmitted(list);
    if (await onAnswer(requestId, list).catch(() => false)) {
      unfinished.delete(requestId);
      return;
    }
    setSubmitted(undefined);
    setIsRefused(true);
  };
  const skipAll = () => send(everyAnswer(new Map(), questions));
  const goTo = (next: number, kept: ReadonlyMap<string, AskUserAnswer>) =>
    change({ index: next, answers: kept, draft: draftOf(kept.get(questions[next]?.id ?? '')) });
  const withCurrent = (fallback?: AskUserAnswer) => {
    const answer = current ?? fallback;
    return question && answer ? new Map(answers).set(question.id, answer) : answers;
  };
  const proceed = () => {
    if (isLast) void send(everyAnswer(withCurrent(), questions));
    else goTo(index + 1, withCurrent(dismissedAnswer));
  };

  useEffect(() => {
    if (!isActive) return;
    // An Escape that closes a menu or a dialog, or ends a composition, was meant for those.
    const onEscape = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
      event.preventDefault();
      void skipAll();
    };
    window.addEventListener('keydown', onEscape);
    return () => window.removeEventListener('keydown', onEscape);
  });

  if (!question) return null;
  if (submitted) return <SubmittedCard questions={questions} answers={submitted} />;
  return (
    <section className="ask" aria-label="等待你的回复">
      <header>
        <h3 className="grow">
          {question.question}
          {question.type === 'multiple' && '（可多选）'}
        </h3>
        {questions.length > 1 && (
          <span className="ask-pager">
            <IconButton
              isSmall
              icon={ChevronLeft}
              title="上一题"
              disabled={!isActive || index === 0}
              onClick={() => goTo(index - 1, withCurrent())}
            />
            <span className="num">
              {index + 1} / {questions.length}
            </span>
            <IconButton
              isSmall
              icon={ChevronRight}
              title="下一题"
              disabled={!isActive || isLast}
              onClick={() => goTo(index + 1, withCurrent(dismissedAnswer))}
            />
          </span>
        )}
        <IconButton isSmall icon={X} title="跳过这些问题" disabled={!isActive} onClick={skipAll} />
      </header>
      <fieldset disabled={!isActive}>
        <QuestionBody
          key={question.id}
          question={question}
          draft={draft}
          isNext={index > 0}
          onChange={(typed) => change({ draft: { ...draft, ...typed } })}
          onProceed={() => current && proceed()}
        />
      </fieldset>
      {draft.mode === 'skipped' && <p className={style.note}>这一题跳过了，点「下一步」继续。</p>}
      {isRefused && (
        <p className={`form-error ${style.note}`} role="alert">
          这次回答没有被接收，可能已经超时或该次运行已结束。
        </p>
      )}
      <footer>
        <Button disabled={!isActive} onClick={skipAll}>
          取消<span className="kbd">ESC</span>
        </Button>
        <Button tone="primary" disabled={!isActive} onClick={proceed}>
          {isLast ? '提交' : '下一步'}
          <span className="kbd">↵</span>
        </Button>
      </footer>
    </section>
  );
}

/** What was answered, until the run has taken it. */
function SubmittedCard({
  questions,
  answers,
}: {
  readonly questions: readonly AskUserQuestion[];
  readonly answers: readonly QuestionAnswer[];
}) {
  const answerTo = ({ id }: AskUserQuestion) =>
    answers.find(({ questionId }) => questionId === id)?.answer;
  return (
    <section className="ask" aria-label="等待你的回复">
      <header>
        <h3>本次提问</h3>
      </header>
      <dl className={style.answers}>
        {questions.map((question) => (
          <div key={question.id}>
            <dt>{question.question}</dt>
            <dd>{answerSummary(question, answerTo(question))}</dd>
          </div>
        ))}
      </dl>
      <footer>
        <span className="faint grow">已提交</span>
      </footer>
    </section>
  );
}

interface BodyProps {
  readonly question: AskUserQuestion;
  readonly draft: AnswerDraft;
  /** The author is answering already, and goes on by keyboard where the question before it was. */
  readonly isNext: boolean;
  readonly onChange: (change: Partial<AnswerDraft>) => void;
  readonly onProceed: () => void;
}

/** Enter goes on, but not the one that only confirms a word of an input method. */
const onEnter = (action: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
  event.preventDefault();
  action();
};

/**
 * With the composer its focus is gone; but who writes a chapter meanwhile writes on there, and who left
 * a message unfinished would go on with it in the answer.
 */
const isWritingElsewhere = () =>
  document.activeElement !== document.body ||
  useWorkspaceStore.getState().instruction.trim() !== '';

function QuestionBody({ question, draft, isNext, onChange, onProceed }: BodyProps) {
  if (question.type === 'text') {
    return (
      <div className={style.text}>
        <textarea
          className="textarea"
          rows={4}
          placeholder="请输入"
          maxLength={askUserTextLimit}
          // biome-ignore lint/a11y/noAutofocus: the card takes the composer's place.
          autoFocus={isNext || !isWritingElsewhere()}
          value={draft.text}
          onChange={({ target }) => onChange({ mode: 'freeform', text: target.value })}
          onKeyDown={onEnter(() => draft.text.trim() && onProceed())}
        />
        <span className="faint num">
          {draft.text.length}/{askUserTextLimit}
        </span>
      </div>
    );
  }
  const isChosen = ({ id }: AskUserOption) =>
    draft.mode === 'option' && draft.selectedIds.includes(id);
  const choose = ({ id }: AskUserOption) =>
    onChange({
      mode: 'option',
      selectedIds: question.type === 'multiple' ? toggle(draft.selectedIds, id) : [id],
    });
  const hasDetails = question.options.some(({ detail }) => detail);
  return (
    <>
      {hasDetails ? (
        <OptionCarousel question={question} isChosen={isChosen} onChoose={choose} />
      ) : (
        <div className="ask-options">
          {question.options.map((option) => (
            <button
              type="button"
              className="ask-option"
              key={option.id}
              title={option.description}
              aria-pressed={isChosen(option)}
              // biome-ignore lint/a11y/noAutofocus: the question before it had the focus.
              autoFocus={isNext && option === question.options[0]}
              onClick={() => choose(option)}
              onKeyDown={isChosen(option) ? onEnter(onProceed) : undefined}
            >
              {question.type === 'multiple' && (
                // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the kit ticks a box by this mark.
                <span className="check" aria-checked={isChosen(option)} aria-hidden>
                  <Icon of={Check} size={12} />
                </span>
              )}
              <span>
                {option.label}
                {option.recommended && '（推荐）'}
              </span>
              {option.description && <span className="cut">{option.description}</span>}
            </button>
          ))}
        </div>
      )}
      {question.allowFreeform && (
        <OwnWords draft={draft} onChange={onChange} onProceed={onProceed} />
      )}
    </>
  );
}

function OwnWords({ draft, onChange, onProceed }: Omit<BodyProps, 'question' | 'isNext'>) {
  return (
    <label className="ask-other">
      其他
      <input
        className="input"
        placeholder="请输入"
        maxLength={askUserFreeformLimit}
        value={draft.text}
        onChange={({ target }) => onChange({ mode: 'freeform', text: target.value })}
        onKeyDown={onEnter(onProceed)}
      />
      <span className="faint num">
        {draft.text.length}/{askUserFreeformLimit}
      </span>
    </label>
  );
}
