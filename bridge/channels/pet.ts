import type { PetPreferences } from '../../shared/records/pet';
import { push, request } from '../contract';

export const petChannels = {
  getPetPreferences: request<() => PetPreferences>('pet:getPreferences'),
  setPetEnabled: request<(enabled: boolean) => PetPreferences>('pet:setEnabled'),
  getPetState: request<() => unknown>('pet:getState'),
  setPetState: request<(state: unknown) => unknown>('pet:setState'),
  movePetWindow: request<(delta: unknown) => unknown>('pet:moveWindow'),
  resizePetWindow: request<(input: unknown) => unknown>('pet:resizeWindow'),
  setPetPanelOpen: request<(open: boolean) => unknown>('pet:setPanelOpen'),
  showMainWindow: request<() => void>('pet:showMainWindow'),
  getCompanionBootstrap: request<() => unknown>('pet:getCompanionBootstrap'),
  sendCompanionMessage: request<(text: string) => unknown>('pet:sendCompanionMessage'),
  onPetPreferencesChange: push<PetPreferences>('pet:preferencesChanged'),
  onPetStateChange: push<unknown>('pet:stateChanged'),
};
