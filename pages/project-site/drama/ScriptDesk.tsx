export function ScriptDesk() {
  return null;
}
