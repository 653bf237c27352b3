import {
  CalendarClock,
  ChevronDown,
  ChevronRight,
  Library,
  type LucideIcon,
  Newspaper,
  Package,
  ScanText,
  ScissorsLineDashed,
  SquarePen,
  Toolbox,
} from 'lucide-react';
import { Fragment, type ReactNode, useEffect, useState } from 'react';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { withShortcutHint } from '../../kit/shortcuts';
import { useConversationStore } from '../../stores/conversationStore';
import { firstRunFocus } from '../../stores/deconstructionRunsStore';
import { prefetchPage, type SidePageId } from '../../stores/sidePages';
import { onWindowReturn } from '../../stores/staleness';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { isDailyNoticeUnread, markDailyNoticeSeen } from './dailyNotice';
import type { AiToolItem, SidebarItemId } from './menuConfig';
import { NewProjectMenu } from './NewProjectMenu';
import { useRunningBooks } from './useRunningBooks';
import { useSidebarMenu } from './useSidebarMenu';

/** A way to a side page, whose code begins to load as soon as the author points at it. */
function PageRow({
  page,
  icon,
  label,
  title = label,
  isNested,
  onOpen,
  children,
}: {
  readonly page: SidePageId;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly title?: string;
  readonly isNested?: boolean;
  readonly onOpen?: () => void;
  readonly children?: ReactNode;
}) {
  const isActive = useWorkspaceStore(({ activePage }) => activePage === page);
  const setActivePage = useWorkspaceStore((workspace) => workspace.setActivePage);
  return (
    <button
      type="button"
      className={classes('side-row', isNested && 'side-sub')}
      title={title}
      aria-current={isActive ? 'page' : undefined}
      onPointerEnter={() => prefetchPage(page)}
      onFocus={() => prefetchPage(page)}
      onClick={() => {
        onOpen?.();
        setActivePage(page);
      }}
    >
      <Icon of={icon} />
      <span className="grow">{label}</span>
      {children}
    </button>
  );
}

function DailyRow() {
  const [isUnread, setIsUnread] = useState(isDailyNoticeUnread);
  // A window may stay open for days.
  useEffect(() => onWindowReturn(() => setIsUnread(isDailyNoticeUnread()), 0), []);
  const markSeen = () => {
    markDailyNoticeSeen();
    setIsUnread(false);
  };
  return (
    <PageRow page="daily" icon={Newspaper} label="每日情报" onOpen={markSeen}>
      {isUnread && <i className="dot" role="img" aria-label="每日情报今日未读" />}
    </PageRow>
  );
}

const tools = {
  detect: { icon: ScanText, label: 'zuAI检测' },
  'book-deconstruction': { icon: ScissorsLineDashed, label: '拆书' },
} as const;

function RunningBadge({ count }: { readonly count: number }) {
  if (count === 0) return null;
  const label = `拆书运行中，共 ${count} 条`;
  return (
    <span className="badge" role="img" aria-label={label} title={label}>
      {count}
    </span>
  );
}

/** One tool stands for itself; several are a group that unfolds. */
function AiTools({ items }: { readonly items: readonly AiToolItem[] }) {
  const isInside = useWorkspaceStore(({ activePage }) => activePage in tools);
  const [isOpen, setIsOpen] = useState(isInside);
  const [wasInside, setWasInside] = useState(isInside);
  if (isInside !== wasInside) {
    setWasInside(isInside);
    if (isInside) setIsOpen(true);
  }
  const runs = useRunningBooks();
  const openBookPage = useConversationStore((store) => store.openBookDeconstructionPage);
  const enabled = items.filter((item) => item.enabled);
  const rows = enabled.map(({ id }) => {
    const row = { page: id, ...tools[id], isNested: enabled.length > 1 };
    if (id !== 'book-deconstruction') return <PageRow key={id} {...row} />;
    // The page opens on the run that goes on.
    const openOnRun = () => openBookPage(firstRunFocus(runs));
    return (
      <PageRow key={id} {...row} onOpen={openOnRun}>
        <RunningBadge count={runs.length} />
      </PageRow>
    );
  });
  if (rows.length < 2) return rows;
  return (
    <>
      <button
        type="button"
        className="side-row"
        title="AI工具箱"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon of={Toolbox} />
        <span className="grow">AI工具箱</span>
        {!isOpen && <RunningBadge count={runs.length} />}
        <Icon of={isOpen ? ChevronDown : ChevronRight} size={14} className="faint" />
      </button>
      {isOpen && rows}
    </>
  );
}

/** The ways to everything that is no conversation. */
export function NavigationMenu() {
  const { items, hasLibrary } = useSidebarMenu();
  const rows: Readonly<Record<SidebarItemId, (tools: readonly AiToolItem[]) => ReactNode>> = {
    'new-project': () => (
      <NewProjectMenu
        trigger={
          <button type="button" className="side-row" title="新建项目">
            <Icon of={SquarePen} />
            新建项目
          </button>
        }
      />
    ),
    'ai-imitation': () =>
      hasLibrary && <PageRow page="ai-imitation" icon={Library} label="AI图书馆" />,
    skills: () => (
      <PageRow
        page="skills"
        icon={Package}
        label="skill市场"
        title={withShortcutHint('skill市场', 'skillsPage')}
      />
    ),
    daily: () => <DailyRow />,
    'ai-tools': (children) => <AiTools items={children} />,
    automation: () => <PageRow page="automation" icon={CalendarClock} label="自动化" />,
  };
  return (
    <nav className="side-nav" aria-label="工作区导航">
      {items.map(
        ({ id, enabled, children = [] }) =>
          enabled && <Fragment key={id}>{rows[id](children)}</Fragment>,
      )}
    </nav>
  );
}
