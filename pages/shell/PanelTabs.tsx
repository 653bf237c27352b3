import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { classes } from '../kit/classes';
import { isProjectSite, type RightPanelTab } from '../stores/rightPanelTabs';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { RightPanelTabButton } from './PanelTab';
import { closeAllTabs, closeOtherTabs, closeTab } from './tabClosing';
import { useTabSorting } from './useTabSorting';

/** How far the fade at an end of the strip reaches. */
const FADE = 24;

/** Scrolls the strip, and nothing around it, until the active tab stands clear of its fades. */
function showActiveTab(strip: HTMLElement): void {
  const tab = strip.querySelector('.panel-tab:has([aria-selected="true"])');
  if (!tab) return;
  const [frame, place] = [strip.getBoundingClientRect(), tab.getBoundingClientRect()];
  const before = place.left - frame.left - FADE;
  const behind = place.right - frame.right + FADE;
  if (before < 0) strip.scrollLeft += before;
  else if (behind > 0) strip.scrollLeft += Math.min(behind, before);
}

export const focusActiveTab = (): void =>
  document.querySelector<HTMLElement>('.panel-tabs [aria-selected="true"]')?.focus();

/** At which ends of the strip there are more tabs than it shows. */
function useCutEnds(
  strip: { readonly current: HTMLElement | null },
  titles: string,
  activeId: string | null,
) {
  const [isCutAtStart, setIsCutAtStart] = useState(false);
  const [isCut, setIsCut] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another title or tab makes the content wider.
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    const measure = () => {
      setIsCutAtStart(element.scrollLeft > 2);
      setIsCut(element.scrollWidth - element.clientWidth - element.scrollLeft > 2);
    };
    const resizing = new ResizeObserver(() => {
      showActiveTab(element);
      measure();
    });
    resizing.observe(element);
    element.addEventListener('scroll', measure);
    return () => {
      resizing.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, [strip, titles, activeId]);
  return classes(isCutAtStart && 'is-cut-start', isCut && 'is-cut');
}

/** The tabs of the right panel, which the author puts in order. */
export function PanelTabs() {
  const tabs = useWorkspaceStore(({ rightPanelTabs }) => rightPanelTabs);
  const activeId = useWorkspaceStore(({ activeRightPanelTabId }) => activeRightPanelTabId);
  const activate = useWorkspaceStore((workspace) => workspace.setActiveRightPanelTab);
  const reorder = useWorkspaceStore((workspace) => workspace.reorderRightPanelTab);
  const strip = useRef<HTMLDivElement>(null);
  const cutEnds = useCutEnds(strip, tabs.map(({ title }) => title).join('\n'), activeId);
  const sorting = useTabSorting(
    tabs.map(({ id }) => id),
    strip,
    reorder,
  );

  const onKeyDown = (tab: RightPanelTab) => (event: KeyboardEvent) => {
    if (sorting.sortedId === undefined) {
      const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
      if (step) {
        const next = (tabs.indexOf(tab) + step + tabs.length) % tabs.length;
        strip.current?.querySelectorAll<HTMLElement>('[role="tab"]')[next]?.focus();
        return;
      }
      if (event.key === 'Delete') {
        void closeTab(tab.id);
        return;
      }
    }
    if (!isProjectSite(tab)) sorting.onKeyDown(tab.id, event);
  };

  return (
    <>
      <div
        className={classes('panel-tabs', cutEnds)}
        role="tablist"
        aria-label="右侧面板标签页"
        ref={strip}
        // A mouse has only the one wheel.
        onWheel={({ currentTarget, deltaX, deltaY }) => {
          if (deltaX === 0) currentTarget.scrollLeft += deltaY;
        }}
      >
        {tabs.map((tab) => (
          <RightPanelTabButton
            key={tab.id}
            tab={tab}
            isActive={tab.id === activeId}
            shift={sorting.shiftOf(tab.id)}
            isSorted={tab.id === sorting.sortedId}
            onActivate={() => activate(tab.id)}
            onClose={() => void closeTab(tab.id)}
            onCloseOthers={() => void closeOtherTabs(tab.id)}
            onCloseAll={() => void closeAllTabs()}
            onPointerDown={(event) => sorting.onPointerDown(tab.id, event)}
            onKeyDown={onKeyDown(tab)}
            onBlur={sorting.cancel}
          />
        ))}
      </div>
      <span className="sr" aria-live="assertive">
        {sorting.announcement}
      </span>
    </>
  );
}
