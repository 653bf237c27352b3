import type { CompanionBootstrap, CompanionReply } from '../../shared/records/companion';
import type { PetPreferences, PetState } from '../../shared/records/pet';
import { push, request } from '../contract';

/** The pet on the desktop, which shows how the agent is doing, and the chat with it. */
export const petChannels = {
  getPetPreferences: request<() => PetPreferences>('pet:getPreferences'),
  setPetEnabled: request<(enabled: boolean) => PetPreferences>('pet:setEnabled'),
  onPetPreferencesChange: push<PetPreferences>('pet:preferencesChanged'),
  getPetState: request<() => PetState>('pet:getState'),
  setPetState: request<(state: PetState) => PetState>('pet:setState'),
  onPetStateChange: push<PetState>('pet:stateChanged'),

  movePetWindow:
    request<(delta: { readonly x: number; readonly y: number }) => void>('pet:moveWindow'),
  /** Answers the scale that there was room for. */
  resizePetWindow:
    request<(wanted: { readonly scale: number }) => { readonly scale: number }>('pet:resizeWindow'),
  setPetPanelOpen: request<(open: boolean) => void>('pet:setPanelOpen'),
  showMainWindow: request<() => void>('pet:showMainWindow'),

  getCompanionBootstrap: request<() => CompanionBootstrap>('pet:getCompanionBootstrap'),
  sendCompanionMessage: request<(text: string) => CompanionReply>('pet:sendCompanionMessage'),
};
