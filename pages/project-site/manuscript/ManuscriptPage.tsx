export function ManuscriptPage() {
  return null;
}
