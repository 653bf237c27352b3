import { Menu as MenuIcon } from 'lucide-react';
import { Fragment } from 'react';
import { bridge } from '../bridge/bridge';
import { IconButton } from '../kit/Button';
import { Menu, MenuItem, MenuLabel, MenuSeparator } from '../kit/Menu';

type Entry = readonly [label: string, action: string] | 'separator';

/** The actions are run by the host, on the window of this page. */
const groups: readonly (readonly [label: string, entries: readonly Entry[]])[] = [
  [
    '编辑',
    [
      ['撤销', 'undo'],
      ['重做', 'redo'],
      'separator',
      ['剪切', 'cut'],
      ['复制', 'copy'],
      ['粘贴', 'paste'],
      ['全选', 'selectAll'],
    ],
  ],
  [
    '视图',
    [
      ['切换桌宠', 'togglePet'],
      ['重新载入', 'reload'],
      'separator',
      ['重置缩放', 'resetZoom'],
      ['放大', 'zoomIn'],
      ['缩小', 'zoomOut'],
      ['全屏', 'toggleFullscreen'],
    ],
  ],
  [
    '窗口',
    [
      ['显示主窗口', 'showMainWindow'],
      ['最小化', 'minimize'],
      ['关闭窗口', 'close'],
    ],
  ],
];

/** Windows has no menu bar of its own for this window; macOS keeps its native one. */
export function WindowsAppMenu() {
  if (window.quenda?.platform !== 'win32') return null;
  return (
    <Menu trigger={<IconButton icon={MenuIcon} title="应用菜单" />} align="end">
      {groups.map(([label, entries], index) => (
        <Fragment key={label}>
          {index > 0 && <MenuSeparator />}
          <MenuLabel>{label}</MenuLabel>
          {entries.map((entry) =>
            entry === 'separator' ? (
              <MenuSeparator key={`${label} separator`} />
            ) : (
              <MenuItem
                key={entry[1]}
                onSelect={() => bridge.executeAppMenuAction(entry[1]).catch(() => {})}
              >
                {entry[0]}
              </MenuItem>
            ),
          )}
        </Fragment>
      ))}
    </Menu>
  );
}
