import { File, FileDiff, Globe, LayoutDashboard, X } from 'lucide-react';
import type { CSSProperties, KeyboardEvent, PointerEvent } from 'react';
import { classes } from '../kit/classes';
import { FileKindIcon } from '../kit/FileKindIcon';
import { Icon } from '../kit/Icon';
import { ContextMenu, MenuItem } from '../kit/Menu';
import { PathName } from '../kit/PathName';
import { isProjectSite, type RightPanelTab } from '../stores/rightPanelTabs';

export function RightPanelTabIcon({ tab }: { readonly tab: RightPanelTab }) {
  switch (tab.kind) {
    case 'projectSite':
      return <Icon of={LayoutDashboard} size={15} />;
    case 'review':
      return <Icon of={FileDiff} size={15} />;
    case 'browser':
      return <Icon of={Globe} size={15} />;
    case 'files':
      return tab.selectedFile ? (
        <FileKindIcon path={tab.selectedFile.path} />
      ) : (
        <Icon of={File} size={15} />
      );
  }
}

export interface RightPanelTabButtonProps {
  readonly tab: RightPanelTab;
  readonly isActive: boolean;
  /** How far it stands from its place while tabs are put in order. */
  readonly shift: number;
  readonly isSorted: boolean;
  readonly onActivate: () => void;
  readonly onClose: () => void;
  readonly onCloseOthers: () => void;
  readonly onCloseAll: () => void;
  readonly onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
  readonly onBlur: () => void;
}

export function RightPanelTabButton(props: RightPanelTabButtonProps) {
  const { tab, isActive, shift, isSorted, onActivate, onClose } = props;
  const isFixed = isProjectSite(tab);
  const button = (
    <div
      className={classes('panel-tab', isSorted && 'is-sorted')}
      role="presentation"
      style={{ '--shift': `${shift}px` } as CSSProperties}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        aria-controls="right-panel"
        // Cut in two it would be spoken with a gap.
        aria-label={tab.title}
        tabIndex={isActive ? 0 : -1}
        data-landing={isActive ? '' : undefined}
        title={tab.title}
        onClick={onActivate}
        onAuxClick={(event) => {
          if (event.button !== 1 || isFixed) return;
          event.preventDefault();
          onClose();
        }}
        onPointerDown={isFixed ? undefined : props.onPointerDown}
        onKeyDown={props.onKeyDown}
        onBlur={props.onBlur}
      >
        <RightPanelTabIcon tab={tab} />
        <PathName path={tab.title} />
      </button>
      {!isFixed && (
        // By keyboard a tab closes with Delete, or from its menu.
        <button
          type="button"
          className="icon-btn"
          title="关闭标签页"
          aria-label="关闭标签页"
          aria-hidden="true"
          tabIndex={-1}
          onClick={onClose}
        >
          <Icon of={X} size={12} />
        </button>
      )}
    </div>
  );
  return (
    <ContextMenu target={button}>
      {!isFixed && <MenuItem onSelect={onClose}>关闭</MenuItem>}
      <MenuItem onSelect={props.onCloseOthers}>关闭其他</MenuItem>
      <MenuItem onSelect={props.onCloseAll} isDanger>
        关闭全部
      </MenuItem>
    </ContextMenu>
  );
}
