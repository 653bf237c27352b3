import { type CSSProperties, useRef } from 'react';
import { classes } from '../kit/classes';
import { ResizeHandle } from '../kit/ResizeHandle';
import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';
import type { SidePageProps } from '../stores/sidePages';
import { resizeColumn } from './columnWidths';
import { backToSetup } from './state/resultActions';
import { useWorkbenchLife } from './state/useWorkbenchLife';
import { shownBook, useParts, useWorkbench, type WorkbenchView } from './state/workbench';
import { PageError } from './views/Issues';
import { closeSample, Reader, SampleReader } from './views/Reader';
import { ReportView } from './views/ReportView';
import { ResultsPanel } from './views/ResultsPanel';
import { RunningView } from './views/RunningView';
import { SetupView } from './views/SetupView';
import { EmptyLibraryEntry, Shelf } from './views/Shelf';
import { SourcePanel } from './views/SourcePanel';
import { StartBar } from './views/StartBar';
import { StoppedView } from './views/StoppedView';
import style from './views/shop.module.css';
import { useStop } from './views/useStop';
import { WorkbenchDialogs } from './WorkbenchDialogs';

const NOTES: Readonly<Record<Exclude<WorkbenchView, 'stopped'>, string>> = {
  setup: '原文、章节索引与拆解产物都保存在参考书的本地目录中',
  browse: '原文、章节索引与拆解产物都保存在参考书的本地目录中',
  running: '运行由主机持有，离开页面不中断',
  report: '报告数据来自拆书总控台账',
};

function Footer() {
  const { view, isSampleOpen } = useParts('view', 'isSampleOpen');
  const { texts } = useStop();
  if (isSampleOpen) {
    return (
      <footer className={`fine apart ${style.foot}`}>
        <span>样板 · 只读 · 不参与运行</span>
        <button type="button" className="more" onClick={closeSample}>
          返回
        </button>
      </footer>
    );
  }
  return (
    <footer className={`fine apart ${style.foot}`}>
      <span>{view === 'stopped' ? texts.note : NOTES[view]}</span>
      {view === 'running' && (
        <button
          type="button"
          className="more"
          onClick={() => useWorkbench.setState({ view: 'setup' })}
        >
          返回项目
        </button>
      )}
      {view === 'stopped' && (
        <button type="button" className="more" onClick={() => backToSetup()}>
          重新配置
        </button>
      )}
    </footer>
  );
}

function Bench() {
  const view = useWorkbench((state) => state.view);
  const error = useWorkbench((state) => state.error);
  const book = useWorkbench(shownBook);
  if (view === 'report') return <ReportView />;
  if (view === 'running' || view === 'stopped') {
    return (
      <div key={view} className={classes(style.scroll, style.isRun)}>
        <PageError text={error} />
        {view === 'running' ? <RunningView /> : <StoppedView />}
      </div>
    );
  }
  if (!book) return <EmptyLibraryEntry />;
  return (
    <>
      <div className={style.scroll}>
        <PageError text={error} />
        <SourcePanel key={book.title} book={book} />
        <SetupView book={book} />
      </div>
      <StartBar book={book} />
    </>
  );
}

function Shop() {
  const view = useWorkbench((state) => state.view);
  const { list, outcome } = useWorkbench((state) => state.widths);
  const shop = useRef<HTMLDivElement>(null);
  const isSetup = view === 'setup' || view === 'browse';
  const room = () => shop.current?.clientWidth ?? window.innerWidth;
  return (
    <div
      ref={shop}
      className={classes(style.shop, !isSetup && style.isWide)}
      style={{ '--list-w': `${list}px`, '--outcome-w': `${outcome}px` } as CSSProperties}
    >
      <div className={style.column}>
        <Shelf />
        <ResizeHandle
          label="调整参考书栏宽度"
          isHidden={!isSetup}
          offset={{ right: -5 }}
          width={list}
          onDrag={() => resizeColumn('list', room())}
        />
      </div>
      <div className={style.main}>
        <Bench />
      </div>
      {isSetup && (
        <div className={style.column}>
          <ResultsPanel />
          <ResizeHandle
            label="调整拆解成果栏宽度"
            isHidden={false}
            offset={{ left: -5 }}
            width={outcome}
            onDrag={() => resizeColumn('outcome', room())}
          />
        </div>
      )}
      <Footer />
    </div>
  );
}

/** Reference books, what the agent finds in them, and the way of it into the author's own works. */
export function BookDeconstructionPage({ projectId, projectName }: SidePageProps) {
  useWorkbenchLife();
  const { books, view, records, selectedRecordId, isSampleOpen } = useParts(
    'books',
    'view',
    'records',
    'selectedRecordId',
    'isSampleOpen',
  );
  const record = records.find(({ id }) => id === selectedRecordId);
  const isReading = isSampleOpen || (view === 'browse' && record !== undefined);
  const note = isSampleOpen
    ? '样板 · 只读 · 完整拆解示例'
    : `参考书 ${books.length} 本 · 当前写作项目 ${projectName}`;
  return (
    <WorkspacePageLayout title="拆书" note={note}>
      {isReading ? (
        <>
          {record && !isSampleOpen ? <Reader record={record} /> : <SampleReader />}
          <Footer />
        </>
      ) : (
        <Shop />
      )}
      <WorkbenchDialogs projectId={projectId} />
    </WorkspacePageLayout>
  );
}
