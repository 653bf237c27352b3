import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/bridge';
import { defaultSidebarMenuConfig, parseSidebarMenuConfig } from './menuConfig';

/** The menu as the maker configures it; it is asked for again whenever the window comes back. */
export function useSidebarMenu() {
  const [menu, setMenu] = useState({ items: defaultSidebarMenuConfig, hasLibrary: false });
  useEffect(() => {
    let latest = 0;
    const load = async () => {
      latest += 1;
      const request = latest;
      try {
        const { values } = await bridge.getAppConfig();
        if (request !== latest) return;
        setMenu({
          items: parseSidebarMenuConfig(values.desktop_sidebar_menu),
          hasLibrary: values.rank_library_enabled === true,
        });
      } catch {}
    };
    void load();
    window.addEventListener('focus', load);
    return () => {
      latest = -1;
      window.removeEventListener('focus', load);
    };
  }, []);
  return menu;
}
