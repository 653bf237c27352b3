import type { MenuItemConstructorOptions } from 'electron';
import { desktopUiChannels } from '../bridge/channels/shell';
import { pushTo } from './channels';
import { desktop, type Page } from './desktop/port';
import { showMainWindow } from './mainWindow';
import { isDev } from './paths';
import {
  getPetPreferences,
  getPetPreferencesSync,
  onPetPreferencesChanged,
} from './pet/petPreferences';
import { setPetEnabled } from './pet/petWindow';

const separator: MenuItemConstructorOptions = { type: 'separator' };
/** Without a label of its own, most of these are in English whatever the system speaks. */
const role = (name: NonNullable<MenuItemConstructorOptions['role']>, label: string) => ({
  role: name,
  label,
});

const focusedPage = () => desktop.BrowserWindow.getFocusedWindow()?.webContents;

const requestReload = (page: Page | undefined) =>
  pushTo(page, desktopUiChannels.onReloadRequested, undefined);

const macMenu = (): MenuItemConstructorOptions[] => [
  {
    label: 'Inkloom',
    submenu: [
      role('about', '关于 Inkloom'),
      separator,
      role('hide', '隐藏 Inkloom'),
      role('hideOthers', '隐藏其他'),
      role('unhide', '全部显示'),
      separator,
      role('quit', '退出 Inkloom'),
    ],
  },
  {
    label: '编辑',
    submenu: [
      role('undo', '撤销'),
      {
        label: '重做',
        accelerator: 'Shift+CommandOrControl+Z',
        click: () => void executeApplicationMenuAction('redo'),
      },
      separator,
      role('cut', '剪切'),
      role('copy', '复制'),
      role('paste', '粘贴'),
      role('selectAll', '全选'),
    ],
  },
  {
    label: '视图',
    submenu: [
      {
        label: '显示桌宠',
        type: 'checkbox',
        checked: getPetPreferencesSync().enabled,
        click: () => void setPetEnabled(!getPetPreferencesSync().enabled),
      },
      separator,
      {
        label: '刷新界面',
        accelerator: 'CommandOrControl+R',
        // The window's own keys already answer this shortcut.
        registerAccelerator: false,
        click: () => requestReload(focusedPage()),
      },
      separator,
      role('resetZoom', '重置缩放'),
      role('zoomIn', '放大'),
      role('zoomOut', '缩小'),
      ...(isDev ? [separator, role('toggleDevTools', '开发者工具')] : []),
      separator,
      role('togglefullscreen', '全屏'),
    ],
  },
  {
    label: '窗口',
    submenu: [
      { label: '显示主窗口', click: showMainWindow },
      separator,
      role('minimize', '最小化'),
      role('front', '前置全部窗口'),
    ],
  },
];

/** macOS has a native menu; elsewhere the pages draw their own and send its actions here. */
export async function registerApplicationMenu(): Promise<void> {
  await desktop.app.whenReady();
  if (process.platform !== 'darwin') {
    desktop.Menu.setApplicationMenu(null);
    return;
  }
  const build = () => desktop.Menu.setApplicationMenu(desktop.Menu.buildFromTemplate(macMenu()));
  build();
  onPetPreferencesChanged(build);
  await getPetPreferences();
  build();
}

/**
 * The browser redoes only what it has undone itself, and asks no editor that has undone it in its place. So that is
 * asked first.
 */
const LEFT_TO_BROWSER = `document.activeElement?.dispatchEvent(
  new InputEvent('beforeinput', { inputType: 'historyRedo', bubbles: true, cancelable: true }),
) !== false`;

/** Runs one action of the pages' menu on the page that sent it. Unknown actions do nothing. */
export function executeApplicationMenuAction(action: string, asking?: Page): void | Promise<void> {
  const page = asking ?? focusedPage();
  const window = page && desktop.BrowserWindow.fromWebContents(page);
  switch (action) {
    case 'redo':
      return page?.executeJavaScript(LEFT_TO_BROWSER).then((isLeft) => isLeft && page.redo());
    case 'undo':
    case 'cut':
    case 'copy':
    case 'paste':
    case 'selectAll':
      page?.[action]();
      break;
    case 'reload':
      requestReload(page);
      break;
    case 'resetZoom':
      page?.setZoomLevel(0);
      break;
    case 'zoomIn':
      page?.setZoomLevel(page.getZoomLevel() + 0.5);
      break;
    case 'zoomOut':
      page?.setZoomLevel(page.getZoomLevel() - 0.5);
      break;
    case 'toggleFullscreen':
      window?.setFullScreen(!window.isFullScreen());
      break;
    case 'showMainWindow':
      showMainWindow();
      break;
    case 'minimize':
      window?.minimize();
      break;
    case 'close':
      window?.close();
      break;
    case 'togglePet':
      return setPetEnabled(!getPetPreferencesSync().enabled).then(() => {});
  }
}
