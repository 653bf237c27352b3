import { useEffect, useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useSettingsStore } from '../stores/settingsStore';

const systemIsDark = matchMedia('(prefers-color-scheme: dark)');

function followSystem(onChange: () => void): () => void {
  systemIsDark.addEventListener('change', onChange);
  return () => systemIsDark.removeEventListener('change', onChange);
}

/** Whether the window is dark: by the author's choice, or by the system's where it is left to that. */
export function useIsDark(): boolean {
  const mode = useSettingsStore((settings) => settings.appearanceMode);
  const isDarkOutside = useSyncExternalStore(followSystem, () => systemIsDark.matches);
  return mode === 'dark' || (mode === 'system' && isDarkOutside);
}

/** Puts the author's look on the document. */
export function useAppearance(): void {
  const isDark = useIsDark();
  const look = useSettingsStore(
    useShallow((settings) => ({
      appearanceMode: settings.appearanceMode,
      accent: settings.accentColor,
      density: settings.interfaceDensity,
      appFont: settings.appFont,
      editorFont: settings.editorFont,
      fontSize: settings.editorFontSize,
      lineHeight: settings.editorLineHeight,
      reduceMotion: settings.reduceMotion,
    })),
  );

  useEffect(() => {
    document.documentElement.classList.toggle('dark', isDark);
    // The window's own buttons take their colours from the host.
    if (window.quenda?.platform === 'win32') {
      window.quenda.setWindowTitleBarTheme?.(look.appearanceMode).catch(console.error);
    }
  }, [isDark, look.appearanceMode]);

  useEffect(() => {
    const root = document.documentElement;
    const { accent, density, appFont, editorFont } = look;
    Object.assign(root.dataset, { accent, density, appFont, editorFont });
    const platform = window.quenda?.platform;
    if (platform) root.dataset.platform = platform;
    root.classList.toggle('reduce-motion', look.reduceMotion);
    root.style.setProperty('--editor-font-size', `${look.fontSize}px`);
    root.style.setProperty('--editor-line-height', String(look.lineHeight));
  }, [look]);
}
