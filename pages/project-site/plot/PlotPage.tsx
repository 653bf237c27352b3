export function PlotPage() {
  return null;
}
