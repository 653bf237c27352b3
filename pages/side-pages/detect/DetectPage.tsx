import { ScanSearch } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import {
  DETECT_MAX_CHARS,
  DETECT_MIN_CHARS,
  DETECT_POINTS_PER_SEGMENT,
  segmentDetectText,
} from '../../../shared/detectSegments';
import { grouped } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { FormError } from '../../kit/FormError';
import { Icon } from '../../kit/Icon';
import { PageTitle } from '../../kit/PageTitle';
import { WorkspacePageLayout } from '../../shell/WorkspacePageLayout';
import { useConversationStore } from '../../stores/conversationStore';
import { usePendingDraftStore } from '../../stores/pendingDraftStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import { useSettingsStore } from '../../stores/settingsStore';
import { DetectField, type DetectFieldHandle } from './DetectField';
import { DetectVerdict } from './DetectVerdict';
import style from './detect.module.css';
import { detect, useAvailableCredits, useDetectionStore } from './detectionStore';
import { DETECT_SAMPLE_TEXT } from './sampleText';
import { type DetectSegment, detectTone } from './verdict';

function hintFor(length: number, cost: number, isShort: boolean): string {
  if (length === 0) return `至少 ${DETECT_MIN_CHARS} 字才能检测`;
  if (length < DETECT_MIN_CHARS) {
    return `还差 ${DETECT_MIN_CHARS - length} 字，少于 ${DETECT_MIN_CHARS} 字置信度会失真`;
  }
  if (length > DETECT_MAX_CHARS) return `超过 ${grouped(DETECT_MAX_CHARS)} 字，请分批提交`;
  if (isShort) return `算力不足，本次需要 ${cost} 点，点下方按钮获取算力`;
  return `本次消耗 ${cost} 点算力`;
}

function Running({ segments }: { readonly segments: number }) {
  return (
    <div role="status">
      <p className={`line ${style.count}`}>
        <b className="num">{segments}</b>段 · 正在检测
      </p>
      <p className="muted">每段单独送检，段数决定本次消耗。长文按段串行，请稍候</p>
      <div className={`stack ${style.bars}`}>
        {Array.from({ length: segments }, (_, order) => order).map((order) => (
          <i key={order} className="skeleton" />
        ))}
      </div>
    </div>
  );
}

/** Asks how much of a text reads as a machine's, as a whole and segment by segment. */
export function DetectPage() {
  const { text, results, running, error } = useDetectionStore();
  const [picked, setPicked] = useState<number>();
  const available = useAvailableCredits();
  const field = useRef<DetectFieldHandle>(null);

  const submitted = text.trim();
  const isRunning = running.includes(submitted);
  const result = isRunning ? undefined : results[submitted];
  const segments = useMemo(() => segmentDetectText(text).length, [text]);
  const cost = segments * DETECT_POINTS_PER_SEGMENT;
  const isShort = cost > available;
  const fits = submitted.length >= DETECT_MIN_CHARS && submitted.length <= DETECT_MAX_CHARS;

  // The service counts from the first letter; a pasted chapter opens with blanks.
  const offset = text.length - text.trimStart().length;
  const stretchOf = ({ position: [start, end] }: DetectSegment) => ({
    start: offset + start,
    end: Math.min(offset + end, text.length),
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a result belongs to its text, but for the blanks around it.
  const marks = useMemo(
    () =>
      (result?.segments ?? []).map((segment) => ({
        ...stretchOf(segment),
        tone: detectTone(segment.aigcScore),
      })),
    [result, offset],
  );

  const write = (next: string) => {
    setPicked(undefined);
    useDetectionStore.setState({ text: next });
  };
  const start = () => {
    if (isShort) {
      useSettingsStore.getState().showCreditCenter('tasks');
      return;
    }
    setPicked(undefined);
    void detect(submitted);
  };
  const rewrite = () => {
    const request = `/去AI味 优化这段正文：\n\n${submitted}`;
    const { projectConversations } = useConversationStore.getState();
    // Who has no conversation yet has none to choose from: this becomes the first one.
    if (!Object.values(projectConversations).some((list) => list.length > 0)) {
      sendPromptToComposer(request);
      return;
    }
    usePendingDraftStore.getState().setPendingDraft(request);
    useSettingsStore.getState().setConversationSearchOpen(true);
  };

  return (
    <WorkspacePageLayout
      title="zuAI检测"
      actions={<span className="num muted">{grouped(available)} 算力</span>}
    >
      <div className="page">
        <div className={`page-column ${style.page}`}>
          <PageTitle title="zuAI检测" telling="粘贴正文，查看整体和分段的 AI 写作特征。" />
          <div className={style.sides}>
            <section className={style.input}>
              <header>
                <h3>检测正文</h3>
                <Button
                  tone="quiet"
                  isSmall
                  onClick={() => {
                    write(DETECT_SAMPLE_TEXT);
                    field.current?.scrollToTop();
                  }}
                >
                  载入示例
                </Button>
                <Button tone="quiet" isSmall onClick={() => write('')}>
                  清空
                </Button>
              </header>
              <DetectField ref={field} text={text} marks={marks} onChange={write} />
              <p className={`${style.estimate} num`}>
                {grouped(submitted.length)} 字 · {segments} 段 · 预计 <b>{cost}</b> 点
              </p>
              <footer className="apart">
                {error ? (
                  <FormError>{error}</FormError>
                ) : (
                  <p className="faint">
                    {isRunning ? '正在检测，请稍候' : hintFor(submitted.length, cost, isShort)}
                  </p>
                )}
                <Button
                  tone={result ? 'plain' : 'primary'}
                  disabled={isRunning || !fits}
                  isBusy={isRunning}
                  onClick={start}
                >
                  {isRunning ? '检测中' : isShort ? '获取算力' : '立即检测'}
                </Button>
              </footer>
            </section>
            <section className={style.output}>
              <header>
                <h3>检测结果</h3>
              </header>
              {isRunning && <Running segments={segments} />}
              {!isRunning && !result && (
                <div className="empty">
                  <Icon of={ScanSearch} size={24} />
                  <p>
                    <b>还没有检测结果</b>
                    粘贴正文并开始检测后，在这里查看结果
                  </p>
                </div>
              )}
              {result && (
                <DetectVerdict
                  result={result}
                  picked={picked}
                  onPick={(segment) => {
                    setPicked(segment.order);
                    field.current?.locate(stretchOf(segment));
                  }}
                  onRewrite={rewrite}
                />
              )}
            </section>
          </div>
        </div>
      </div>
    </WorkspacePageLayout>
  );
}
