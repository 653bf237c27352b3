import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { desktop } from './desktop/port';
import { hostCodeFolder, isDev } from './paths';

export const getAppIconPath = (): string =>
  isDev
    ? join(hostCodeFolder, '..', '..', 'public', 'icon.png')
    : join(desktop.app.getAppPath(), 'dist', 'icon.png');

/** On macOS the program shows in the dock even when only a panel of it is open. */
export function ensureDockIconVisible(): void {
  if (process.platform !== 'darwin' || !desktop.app.dock) return;
  desktop.app.setActivationPolicy?.('regular');
  void desktop.app.dock.show();
}

/** The first icon that is there and can be read; none leaves the dock as it is. */
export function setDockIcon(): void {
  if (process.platform !== 'darwin' || !desktop.app.dock) return;
  const candidates = [
    ...(isDev ? [join(hostCodeFolder, '..', '..', 'build', 'icon.icns')] : []),
    getAppIconPath(),
  ];
  for (const path of candidates) {
    const image = existsSync(path) ? desktop.nativeImage.createFromPath(path) : undefined;
    if (!image || image.isEmpty()) continue;
    desktop.app.dock.setIcon(image);
    return;
  }
}

export async function configureAppIcon(): Promise<void> {
  await desktop.app.whenReady();
  ensureDockIconVisible();
  setDockIcon();
}
