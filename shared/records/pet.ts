export interface PetPreferences {
  readonly enabled: boolean;
}
