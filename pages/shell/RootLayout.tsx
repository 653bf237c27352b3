import {
  type CSSProperties,
  memo,
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useShallow } from 'zustand/react/shallow';
import { projectCapabilities } from '../cloud/cloudIds';
import { BrandMark } from '../kit/BrandMark';
import { Button } from '../kit/Button';
import { classes } from '../kit/classes';
import { ResizeHandle } from '../kit/ResizeHandle';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import { isSidePage } from '../stores/sidePages';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { ConversationPanel } from '../workspace/ConversationPanel';
import { SpokenNews } from '../workspace/SpokenNews';
import { WorkspaceSidebar } from '../workspace/WorkspaceSidebar';
import {
  type ColumnState,
  type Columns,
  columnsFor,
  draggedWidth,
  hasRoomForBoth,
  isPanelAlone,
} from './columnWidths';
import { DevAnalyticsPanel, NewProjectScreen, RightPanel } from './laterParts';
import { focusActiveTab } from './PanelTabs';
import { RuntimePreparation } from './RuntimePreparation';
import { SidePage } from './SidePage';
import { useWindowWidth } from './useWindowWidth';
import { WorkspaceHeader } from './WorkspaceHeader';

// The columns are drawn anew with every step of a drag; what stands in them is not.
const Sidebar = memo(WorkspaceSidebar);
const Conversation = memo(ConversationPanel);
const Header = memo(WorkspaceHeader);

function useColumnState(): ColumnState {
  const windowWidth = useWindowWidth();
  const settings = useSettingsStore(
    useShallow((state) => ({
      sidebarWidth: state.leftSidebarWidth,
      panelWidth: state.rightPanelWidth,
      isSidebarCollapsed: state.isLeftSidebarCollapsed,
      isPanelCollapsed: state.isRightPanelCollapsed,
      isPreviewMaximized: state.isPreviewMaximized,
    })),
  );
  return { windowWidth, ...settings };
}

function startDrag(column: keyof Columns, start: ColumnState) {
  const { setLeftSidebarWidth, setRightPanelWidth } = useSettingsStore.getState();
  const setWidth = column === 'sidebar' ? setLeftSidebarWidth : setRightPanelWidth;
  return (distance: number) => setWidth(draggedWidth(column, start, distance));
}

const PANEL = '#right-panel, .head-panel';
const isFocusIn = (place: string) => Boolean(document.activeElement?.closest(place));

/** Where the focus is, the author is: that part of the workspace stays in sight, or comes into it. */
function useSightOfFocus(state: ColumnState): void {
  const { isPanelCollapsed } = state;
  const isAlone = isPanelAlone(state);
  const hasRoom = hasRoomForBoth(state);

  // Before the window is drawn: a part that is out of sight for a moment would lose the focus and its caret.
  useLayoutEffect(() => {
    if (hasRoom) return;
    const { isRightPanelCollapsed, isPreviewMaximized, setRightPanelCollapsed } =
      useSettingsStore.getState();
    if (!isPreviewMaximized && !isFocusIn(PANEL)) setRightPanelCollapsed(true);
    // With room for both, the panel stands there again.
    return isRightPanelCollapsed ? undefined : () => setRightPanelCollapsed(false);
  }, [hasRoom]);

  useEffect(
    () =>
      useWorkspaceStore.subscribe(({ composerFocusSignal }, before) => {
        if (composerFocusSignal === before.composerFocusSignal) return;
        const { setPreviewMaximized, setRightPanelCollapsed } = useSettingsStore.getState();
        setPreviewMaximized(false);
        if (!hasRoom) setRightPanelCollapsed(true);
      }),
    [hasRoom],
  );

  useEffect(() => {
    const { isRightPanelCollapsed } = useSettingsStore.getState();
    if (isAlone && !isRightPanelCollapsed && isFocusIn('.conversation')) focusActiveTab();
    if (!isPanelCollapsed || !isFocusIn(PANEL)) return;
    // A question stands in the composer's place.
    const question = document.querySelector<HTMLElement>('.ask');
    if (question) question.focus();
    else useWorkspaceStore.getState().incrementComposerFocusSignal();
  }, [isAlone, isPanelCollapsed]);
}

/**
 * The conversation and the panel beside it. While another page stands in their place, only the websites of the
 * panel's tabs stay, out of sight: taken away, they would load anew, without what was typed there.
 */
function Workspace({
  state,
  columns,
  isAway,
}: {
  readonly state: ColumnState;
  readonly columns: Columns;
  readonly isAway: boolean;
}) {
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id ?? '');
  const [progressRoot, setProgressRoot] = useState<HTMLElement | null>(null);
  const { isPanelCollapsed } = state;
  const isAlone = isPanelAlone(state);
  useSightOfFocus(state);
  useEffect(() => {
    if (isPanelCollapsed || isAway) useSettingsStore.getState().setPreviewMaximized(false);
  }, [isPanelCollapsed, isAway]);

  return (
    <section
      className={classes(
        'workspace',
        isPanelCollapsed && 'is-panel-collapsed',
        isAlone && 'is-maximized',
        !hasRoomForBoth(state) && 'is-narrow',
        isAway && 'is-away',
      )}
      inert={isAway}
    >
      {!isAway && (
        <>
          <Header />
          <main className="conversation" ref={setProgressRoot} inert={isAlone}>
            <Conversation progressRoot={progressRoot} />
          </main>
        </>
      )}
      <section
        className="sheet"
        id="right-panel"
        role="tabpanel"
        aria-label="右侧面板"
        inert={isPanelCollapsed}
      >
        <Suspense>
          <RightPanel panelWidth={columns.panel} isAway={isAway} />
        </Suspense>
      </section>
      {!isAway && (
        <>
          <ResizeHandle
            label="调整右侧边栏宽度"
            isHidden={isPanelCollapsed || isAlone}
            offset={{ right: columns.panel - 5 }}
            width={columns.panel}
            onDrag={() => startDrag('panel', state)}
          />
          {projectCapabilities(projectId).localExecution && <RuntimePreparation />}
          {DevAnalyticsPanel && (
            <Suspense>
              <DevAnalyticsPanel />
            </Suspense>
          )}
        </>
      )}
    </section>
  );
}

/** The main window below its dialogs: the sidebar, and beside it the workspace or another page. */
export function RootLayout() {
  const state = useColumnState();
  const columns = columnsFor(state);
  const hasProject = useConversationStore(({ selectedProject }) => selectedProject !== undefined);
  const isCreating = useSettingsStore(({ isCreationPageOpen }) => isCreationPageOpen);
  const activePage = useWorkspaceStore((workspace) => workspace.activePage);
  const widths = {
    '--sidebar-w': `${columns.sidebar}px`,
    '--sidebar-open-w': `${state.sidebarWidth}px`,
    // In percent, the maximized panel follows the window without a transition.
    '--panel-w': isPanelAlone(state) ? '100%' : `${columns.panel}px`,
    '--panel-open-w': `${columnsFor({ ...state, isPanelCollapsed: false }).panel}px`,
  } as CSSProperties;
  return (
    <>
      <SpokenNews />
      {isCreating && (
        <Suspense>
          <NewProjectScreen />
        </Suspense>
      )}
      {!isCreating && !hasProject && <NoProject />}
      {hasProject && (
        <div
          className={classes('app', state.isSidebarCollapsed && 'is-sidebar-collapsed')}
          style={widths}
        >
          {!isCreating && (
            <>
              <Sidebar />
              {isSidePage(activePage) && <SidePage key={activePage} page={activePage} />}
            </>
          )}
          <Workspace
            state={state}
            columns={columns}
            isAway={isCreating || isSidePage(activePage)}
          />
          {!isCreating && (
            <ResizeHandle
              label="调整左侧边栏宽度"
              isHidden={state.isSidebarCollapsed}
              offset={{ left: columns.sidebar - 5 }}
              width={columns.sidebar}
              onDrag={() => startDrag('sidebar', state)}
            />
          )}
        </div>
      )}
    </>
  );
}

/** The host always has a project to show; whoever comes here without one asks it again. */
function NoProject() {
  const isLoading = useConversationStore(({ isLoadingProjects }) => isLoadingProjects);
  const refreshProjects = useConversationStore((store) => store.refreshProjects);
  const openCreateProjectDialog = useConversationStore((store) => store.openCreateProjectDialog);
  const hasAsked = useRef(false);
  useEffect(() => {
    if (isLoading || hasAsked.current) return;
    hasAsked.current = true;
    refreshProjects().catch(() => {});
  }, [isLoading, refreshProjects]);
  return (
    <main className="empty no-project">
      <BrandMark size={48} />
      <div>
        <h1>{isLoading ? '正在打开工作台' : '暂无可用项目'}</h1>
        <p>{isLoading ? '正在读取本地项目与对话。' : '未找到项目，请稍后重试。'}</p>
      </div>
      {!isLoading && (
        <div className="row">
          <Button onClick={() => refreshProjects().catch(() => {})}>重试</Button>
          <Button tone="primary" onClick={openCreateProjectDialog}>
            新建项目
          </Button>
        </div>
      )}
    </main>
  );
}
