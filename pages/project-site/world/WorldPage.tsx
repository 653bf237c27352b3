export function WorldPage() {
  return null;
}

export function DramaSettingsPage() {
  return null;
}
