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
import { caretAtEnd } from '../../kit/caretAtEnd';
import { classes } from '../../kit/classes';
import { FormError } from '../../kit/FormError';
import { Icon } from '../../kit/Icon';
import {
  type AnswerDraft,
  type Answering,
  keepAnswering,
  recallAnswering,
  takeAnswering,
  useAnswerStore,
} from '../../stores/questionAnswers';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './AskUserCard.module.css';
import { OptionCarousel } from './OptionCarousel';
import {
  type AskUserRequest,
  answerSummary,
  answersInWords,
  askUserFreeformLimit,
  askUserTextLimit,
  buildAskUserAnswer,
  dismissedAnswer,
  emptyDraft,
  latestAskUserRequest,
} from './questions';
import { usePendingQuestionVisible } from './usePendingQuestionVisible';

export interface AskUserCardProps {
  /** The key of the conversation that waits. */
  readonly conversation: string;
  readonly events: readonly RunEvent[];
  /** Answers whether the run took the answers. */
  readonly onAnswer: (requestId: string, answers: readonly QuestionAnswer[]) => Promise<boolean>;
}

/** The agent's questions, in the composer's place while the run waits for them. */
export function AskUserCard({ events, ...props }: AskUserCardProps) {
  const request = latestAskUserRequest(events);
  const isVisible = usePendingQuestionVisible(events);
  if (!request || !isVisible) return null;
  return <QuestionCard key={request.requestId} request={request} {...props} />;
}

const toggle = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];

interface QuestionCardProps extends Omit<AskUserCardProps, 'events'> {
  readonly request: AskUserRequest;
}

function QuestionCard({
  conversation,
  request: { requestId, questions },
  onAnswer,
}: QuestionCardProps) {
  const kept = useAnswerStore((answers) => answers[conversation]);
  const [submitted, setSubmitted] = useState<readonly QuestionAnswer[]>();
  /** What came too late: it stands in the composer, and here until that is back. */
  const [refused, setRefused] = useState<Answering>();
  const begun = refused ?? kept;
  const wording = JSON.stringify(questions);
  const answering =
    begun?.asked === wording ? begun : { asked: wording, index: 0, drafts: {}, words: '' };
  const { index, drafts } = answering;
  const question = questions[index];
  const isLast = index === questions.length - 1;
  const isActive = !submitted && !refused;
  const draft = drafts[question?.id ?? ''] ?? emptyDraft;
  const current = question && buildAskUserAnswer(question, draft);

  const send = async (list: readonly QuestionAnswer[]) => {
    setSubmitted(list);
    // Those to another question, which the agent has not asked anew, are not what is sent.
    if (kept?.asked !== wording) recallAnswering(conversation);
    const sent = takeAnswering(conversation);
    if (await onAnswer(requestId, list).catch(() => false)) return;
    setSubmitted(undefined);
    setRefused(answering);
    recallAnswering(conversation, sent);
  };
  const answerAll = (answerTo: (asked: AskUserQuestion) => AskUserAnswer | undefined) =>
    send(
      questions.map((asked) => ({
        questionId: asked.id,
        answer: answerTo(asked) ?? dismissedAnswer,
      })),
    );
  const skipAll = () => {
    // Escape is soon pressed, and a text not soon written again.
    const isWritten = ({ mode, text }: AnswerDraft) => mode === 'freeform' && text.trim() !== '';
    if (Object.values(drafts).some(isWritten)) recallAnswering(conversation);
    return answerAll(() => dismissedAnswer);
  };
  const change = (next: Partial<Answering>) => {
    const changed = { ...answering, ...next };
    keepAnswering(conversation, { ...changed, words: answersInWords(questions, changed.drafts) });
  };
  const withDraft = (typed: Partial<AnswerDraft>) =>
    question ? { ...drafts, [question.id]: { ...draft, ...typed } } : drafts;
  const goOn = () => {
    const isAnswered = current && current.via !== 'dismissed';
    change({ index: index + 1, drafts: isAnswered ? drafts : withDraft({ mode: 'skipped' }) });
  };
  const proceed = () => {
    if (!isLast) goOn();
    else void answerAll((asked) => buildAskUserAnswer(asked, drafts[asked.id] ?? emptyDraft));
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
    <section className="ask" aria-label="等待你的回复" tabIndex={-1} ref={takeFocus}>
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
              onClick={() => change({ index: index - 1 })}
            />
            <span className="num">
              {index + 1} / {questions.length}
            </span>
            <IconButton
              isSmall
              icon={ChevronRight}
              title="下一题"
              disabled={!isActive || isLast}
              onClick={goOn}
            />
          </span>
        )}
        <IconButton isSmall icon={X} title="跳过这些问题" disabled={!isActive} onClick={skipAll} />
      </header>
      <fieldset key={question.id} disabled={!isActive} aria-label={question.question}>
        <QuestionBody
          question={question}
          draft={draft}
          onChange={(typed) => change({ drafts: withDraft(typed) })}
          onProceed={() => current && proceed()}
        />
      </fieldset>
      {draft.mode === 'skipped' && <p className={style.note}>这一题跳过了，点「下一步」继续。</p>}
      <FormError className={style.note}>
        {refused && '这次回答没有被接收，可能已经超时或该次运行已结束。'}
      </FormError>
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
  readonly onChange: (change: Partial<AnswerDraft>) => void;
  readonly onProceed: () => void;
}

/** Enter goes on, but not the one that only confirms a word of an input method, or is still held down. */
const onEnter = (action: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
  event.preventDefault();
  if (!event.repeat) action();
};

/**
 * With the composer its focus is gone; but who writes a chapter meanwhile writes on there, and who left
 * a message unfinished would go on with it in the answer.
 */
const isWritingElsewhere = () =>
  document.activeElement !== document.body ||
  useWorkspaceStore.getState().instruction.trim() !== '';

/** Whoever reads on from the focus is at the question then, and no key answers it yet. */
const takeFocus = (card: HTMLElement | null) => {
  if (card && !isWritingElsewhere()) card.focus({ preventScroll: true });
};

/** The author comes from another question of the card, and goes on by keyboard where that one was. */
const isAnswering = () => Boolean(document.activeElement?.closest('.ask'));

function QuestionBody({ question, draft, onChange, onProceed }: BodyProps) {
  if (question.type === 'text') {
    return (
      <div className={style.text}>
        <textarea
          className="textarea"
          rows={4}
          placeholder="请输入"
          maxLength={askUserTextLimit}
          // biome-ignore lint/a11y/noAutofocus: the card takes the composer's place.
          autoFocus={isAnswering() || !isWritingElsewhere()}
          ref={caretAtEnd}
          value={draft.text}
          onChange={({ target }) => onChange({ mode: 'freeform', text: target.value })}
          onKeyDown={onEnter(onProceed)}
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
              autoFocus={isAnswering() && option === question.options[0]}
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

function OwnWords({ draft, onChange, onProceed }: Omit<BodyProps, 'question'>) {
  const isUnused = draft.mode !== 'freeform' && draft.text !== '';
  return (
    <label className="ask-other">
      其他
      <input
        className={classes('input', isUnused && style.unused)}
        placeholder="请输入"
        maxLength={askUserFreeformLimit}
        value={draft.text}
        // Not with the focus: a Tab on the way to the next button would choose these words as well.
        onClick={() => isUnused && onChange({ mode: 'freeform' })}
        onChange={({ target }) => onChange({ mode: 'freeform', text: target.value })}
        onKeyDown={onEnter(onProceed)}
      />
      <span className="faint num">
        {draft.text.length}/{askUserFreeformLimit}
      </span>
    </label>
  );
}
