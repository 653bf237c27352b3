import { useSyncExternalStore } from 'react';
import { LEAST_WINDOW_WIDTH } from './columnWidths';

const subscribe = (onChange: () => void) => {
  window.addEventListener('resize', onChange);
  return () => window.removeEventListener('resize', onChange);
};

export const useWindowWidth = (): number =>
  useSyncExternalStore(
    subscribe,
    () => window.innerWidth,
    () => LEAST_WINDOW_WIDTH,
  );
