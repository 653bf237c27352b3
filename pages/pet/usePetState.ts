import { useEffect, useState } from 'react';
import type { PetState } from '../../shared/records/pet';
import { writeEntry } from '../stores/pageStorage';
import type { Size } from './petGeometry';

/** Puts the look where this page reads it, as if it had been chosen in pages with the same storage. */
function wear(look: PetState['look']): void {
  if (!look) return;
  for (const [name, value] of Object.entries(look)) writeEntry(`quenda:${name}`, value);
  dispatchEvent(new Event('storage'));
}

/** What the main window last said of its runs. */
export function usePetState(): PetState {
  const [state, setState] = useState<PetState>({
    animation: 'idle',
    reason: 'ready',
    updatedAt: '',
  });
  useEffect(() => {
    let isShown = true;
    const take = (next: PetState) => {
      wear(next.look);
      setState(next);
    };
    const unsubscribe = window.quenda?.onPetStateChange?.(take);
    window.quenda?.getPetState?.().then(
      (held) => isShown && take(held),
      () => {},
    );
    return () => {
      isShown = false;
      unsubscribe?.();
    };
  }, []);
  return state;
}

/** The picture of the pet; none when it cannot be read. */
export function usePetSheet(): string | undefined {
  const [sheet, setSheet] = useState<string>();
  useEffect(() => {
    const load = async () => {
      const version = Date.now().toString(36);
      const data = new URL(`pets/default/pet.json?v=${version}`, location.href);
      const answer = await fetch(data, { cache: 'no-store' });
      if (!answer.ok) return;
      const { spritesheetPath } = await answer.json();
      const picture = new URL(spritesheetPath, answer.url || data);
      picture.searchParams.set('v', version);
      setSheet(picture.href);
    };
    load().catch(() => {});
  }, []);
  return sheet;
}

const measure = (): Size => ({ width: innerWidth, height: innerHeight });

export function useInnerSize(): Size {
  const [size, setSize] = useState(measure);
  useEffect(() => {
    const follow = () => setSize(measure());
    addEventListener('resize', follow);
    return () => removeEventListener('resize', follow);
  }, []);
  return size;
}
