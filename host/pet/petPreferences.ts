import { join } from 'node:path';
import { petChannels } from '../../bridge/channels/pet';
import type { PetPreferences } from '../../shared/records/pet';
import { pushToAll } from '../channels';
import { desktop } from '../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';

const PET_PREFERENCES_FILE = 'pet-preferences.json';

const filePath = () => join(desktop.app.getPath('userData'), PET_PREFERENCES_FILE);

let preferences: PetPreferences = { enabled: false };
let reading: Promise<void> | undefined;

async function read(): Promise<void> {
  const stored = await readJsonFile<{ enabled?: unknown }>(filePath());
  preferences = { enabled: stored?.enabled === true };
}

/** The file is read once; from then on what is in memory holds. */
export async function getPetPreferences(): Promise<PetPreferences> {
  reading ??= read();
  await reading;
  return preferences;
}

/** For menus, which cannot wait. */
export const getPetPreferencesSync = (): PetPreferences => preferences;

export async function storePetPreferences(enabled: boolean): Promise<void> {
  await getPetPreferences();
  preferences = { enabled };
  await writeJsonFileAtomically(filePath(), preferences);
}

const listeners = new Set<() => void>();

export const onPetPreferencesChanged = (listener: () => void): void => {
  listeners.add(listener);
};

export function tellPetPreferences(): void {
  pushToAll(petChannels.onPetPreferencesChange, preferences);
  for (const listener of listeners) listener();
}
