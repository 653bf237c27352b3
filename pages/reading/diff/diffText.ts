import { diffBody } from '../../stores/diffLines';

interface Sides {
  readonly previous?: string;
  readonly next?: string;
}

export function splitUnifiedDiff(diff = ''): Sides {
  if (!diff) return {};
  const previous: string[] = [];
  const next: string[] = [];
  for (const line of diffBody(diff)) {
    const isOld = line.startsWith('-');
    const isNew = line.startsWith('+');
    const content = isOld || isNew || line.startsWith(' ') ? line.slice(1) : line;
    if (!isNew) previous.push(content);
    if (!isOld) next.push(content);
  }
  return { previous: previous.join('\n'), next: next.join('\n') };
}
