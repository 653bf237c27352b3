import { useEffect } from 'react';
import type { AppearanceMode } from '../../shared/records/shell';

const systemIsDark = matchMedia('(prefers-color-scheme: dark)');

/** Puts the chosen look on the document, and follows the system where the author leaves it to it. */
export function useAppearance(mode: AppearanceMode): void {
  useEffect(() => {
    const apply = () => {
      const isDark = mode === 'dark' || (mode === 'system' && systemIsDark.matches);
      document.documentElement.classList.toggle('dark', isDark);
    };
    apply();
    const platform = window.quenda?.platform;
    if (platform) document.documentElement.dataset.platform = platform;
    if (platform === 'win32') window.quenda?.setWindowTitleBarTheme(mode).catch(console.error);
    systemIsDark.addEventListener('change', apply);
    return () => systemIsDark.removeEventListener('change', apply);
  }, [mode]);
}
