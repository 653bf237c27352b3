import { useEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useSettingsStore } from '../stores/settingsStore';

const systemIsDark = matchMedia('(prefers-color-scheme: dark)');

/** Puts the author's look on the document, and follows the system where it is left to it. */
export function useAppearance(): void {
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
    const { appearanceMode: mode } = look;
    const apply = () => {
      const isDark = mode === 'dark' || (mode === 'system' && systemIsDark.matches);
      document.documentElement.classList.toggle('dark', isDark);
      // The window's own buttons take their colours from the host.
      if (window.quenda?.platform === 'win32') {
        window.quenda.setWindowTitleBarTheme?.(mode).catch(console.error);
      }
    };
    apply();
    systemIsDark.addEventListener('change', apply);
    return () => systemIsDark.removeEventListener('change', apply);
  }, [look]);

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
