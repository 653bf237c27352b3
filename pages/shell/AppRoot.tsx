import { useEffect } from 'react';
import { useAppearance } from './appearance';

/** The first page: it says where the author is, until the workspace takes its place. */
export function AppRoot() {
  useAppearance('system');
  useEffect(
    () =>
      window.inkloomShell?.onReloadRequested(() => {
        window.inkloomShell?.reload().catch(console.error);
      }),
    [],
  );
  const version = window.inkloomShell?.info?.shellVersion;
  return (
    <main className="empty" style={{ height: '100%', placeContent: 'center' }}>
      <h1 className="brand-title">Inkloom 写作工作台</h1>
      <p className="muted">{version ? `版本 ${version}` : '浏览器预览'}</p>
    </main>
  );
}
