import type { Rectangle } from 'electron';
import { petChannels } from '../../bridge/channels/pet';
import type { Served } from '../../bridge/contract';
import { DEVELOPMENT_ORIGIN } from '../../shared/addresses';
import type { PetPreferences, PetState } from '../../shared/records/pet';
import { ensureDockIconVisible } from '../appIcon';
import { getCompanionBootstrap, sendCompanionMessage } from '../auth/companionBridge';
import { type Page, pushTo } from '../channels';
import { desktop, type Window } from '../desktop/port';
import { note } from '../devLog';
import { endUnseen, pagePreferences, showMainWindow } from '../mainWindow';
import { installNavigationRules } from '../navigationRules';
import { isDev, localPetPage } from '../paths';
import {
  clampScale,
  largestSize,
  PET_WINDOW_HEIGHT,
  PET_WINDOW_WIDTH,
  panelBounds,
  scaledBounds,
  standingBounds,
  usualPlace,
} from './petBounds';
import { getPetPreferences, storePetPreferences, tellPetPreferences } from './petPreferences';

let petWindow: Window | undefined;
/** The place and size that it was given last. */
let givenBounds: Rectangle = { x: 0, y: 0, width: PET_WINDOW_WIDTH, height: PET_WINDOW_HEIGHT };
/** Where the pet stood before its chat opened; held only while the chat is open. */
let restoreBounds: Rectangle | undefined;
/** Kept while there is no pet, too: a new one starts with it. */
let state: PetState = { animation: 'idle', reason: 'ready', updatedAt: new Date().toISOString() };

const setMaximumSize = (window: Window, { width, height }: { width: number; height: number }) =>
  window.setMaximumSize(width, height);

function place(window: Window, bounds: Rectangle, isAnimated = false): void {
  givenBounds = bounds;
  window.setBounds(bounds, isAnimated);
}

const boundsOf = (window: Window): Rectangle => standingBounds(givenBounds, window.getBounds());

function createPetWindow(): void {
  if (petWindow) return;
  const size = { width: PET_WINDOW_WIDTH, height: PET_WINDOW_HEIGHT };
  const window = new desktop.BrowserWindow({
    ...size,
    minWidth: size.width,
    minHeight: size.height,
    maxWidth: largestSize.width,
    maxHeight: largestSize.height,
    resizable: false,
    frame: false,
    transparent: true,
    hasShadow: false,
    alwaysOnTop: true,
    skipTaskbar: process.platform !== 'darwin',
    title: 'Inkloom Pet',
    backgroundColor: '#00000000',
    webPreferences: pagePreferences,
  });
  petWindow = window;
  // Otherwise macOS takes the whole program out of the dock, for good. Above other programs' full
  // screens it shows only what has no icon there.
  window.setVisibleOnAllWorkspaces(true, {
    visibleOnFullScreen: true,
    skipTransformProcessType: true,
  });
  window.setAlwaysOnTop(true, 'floating');
  ensureDockIconVisible();
  const { workArea } = desktop.screen.getDisplayNearestPoint(desktop.screen.getCursorScreenPoint());
  place(window, { ...size, ...usualPlace(workArea) });
  installNavigationRules(window);
  window.webContents.on('context-menu', () =>
    desktop.Menu.buildFromTemplate([
      { label: '关闭宠物', click: () => void setPetEnabled(false).catch(noteFailure) },
    ]).popup(),
  );
  window.on('closed', () => {
    endUnseen();
    if (petWindow !== window) return;
    petWindow = undefined;
    restoreBounds = undefined;
  });
  const loading = isDev
    ? window.loadURL(`${DEVELOPMENT_ORIGIN}/pet.html`)
    : window.loadFile(localPetPage());
  loading.catch(noteFailure);
}

const noteFailure = (error: unknown) =>
  note({ scope: 'pet.window', message: 'failed', level: 'error', data: { error: String(error) } });

function closePetWindow(): void {
  const window = petWindow;
  petWindow = undefined;
  restoreBounds = undefined;
  window?.close();
  ensureDockIconVisible();
}

export async function setPetEnabled(enabled: boolean): Promise<PetPreferences> {
  await storePetPreferences(enabled);
  if (enabled) {
    await desktop.app.whenReady();
    createPetWindow();
  } else {
    closePetWindow();
  }
  tellPetPreferences();
  return getPetPreferences();
}

/** Brings the pet back that the author has left on the desktop. */
export async function showEnabledPet(): Promise<void> {
  const { enabled } = await getPetPreferences();
  if (enabled) createPetWindow();
}

const workAreaAt = ({ x, y }: Rectangle) =>
  desktop.screen.getDisplayNearestPoint({ x, y }).workArea;

function setPetPanelOpen(isOpen: boolean): void {
  if (!petWindow || isOpen === (restoreBounds !== undefined)) return;
  if (restoreBounds) {
    const bounds = restoreBounds;
    restoreBounds = undefined;
    setMaximumSize(petWindow, largestSize);
    place(petWindow, bounds, true);
    return;
  }
  restoreBounds = boundsOf(petWindow);
  const panel = panelBounds(restoreBounds, workAreaAt(restoreBounds));
  setMaximumSize(petWindow, panel);
  place(petWindow, panel, true);
}

export const petHandlers: Served<typeof petChannels, Page> = {
  getPetPreferences,
  setPetEnabled: (enabled) => setPetEnabled(enabled === true),
  getPetState: () => state,
  setPetState: (next) => {
    state = { ...next, updatedAt: next.updatedAt || new Date().toISOString() };
    pushTo(petWindow?.webContents, petChannels.onPetStateChange, state);
    return state;
  },
  movePetWindow: (delta) => {
    if (!petWindow) return;
    const { x, y, ...size } = boundsOf(petWindow);
    place(petWindow, { ...size, x: Math.round(x + delta.x), y: Math.round(y + delta.y) });
  },
  resizePetWindow: ({ scale }) => {
    if (!petWindow) return { scale: clampScale(scale) };
    const before = boundsOf(petWindow);
    const { bounds, scale: applied } = scaledBounds(scale, before, workAreaAt(before));
    place(petWindow, bounds);
    return { scale: applied };
  },
  setPetPanelOpen: (isOpen) => setPetPanelOpen(Boolean(isOpen)),
  showMainWindow,
  getCompanionBootstrap,
  sendCompanionMessage: (text) => sendCompanionMessage(typeof text === 'string' ? text : ''),
};
