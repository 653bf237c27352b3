import type { DetectResult } from '../../../shared/records/account';

export type DetectSegment = DetectResult['segments'][number];
export type Tone = 'human' | 'suspect' | 'ai';

export const detectTone = (score: number): Tone => {
  if (score >= 0.99) return 'ai';
  return score >= 0.5 ? 'suspect' : 'human';
};

export const tones = [
  { tone: 'human', label: '偏人工', overall: '偏人工写作' },
  { tone: 'suspect', label: '疑似 AI', overall: '疑似 AI 写作' },
  { tone: 'ai', label: 'AI 特征', overall: 'AI 写作特征明显' },
] as const;

export const labelsOf = (score: number) => {
  const tone = detectTone(score);
  return tones.find((known) => known.tone === tone) ?? tones[0];
};

/** How many segments have each tone, and how much of the text they are, in percent. */
export function sharesOf(segments: readonly DetectSegment[]) {
  const total = segments.reduce((sum, { charCount }) => sum + charCount, 0);
  const shareOf = (tone: Tone) => {
    const own = segments.filter(({ aigcScore }) => detectTone(aigcScore) === tone);
    const size = own.reduce((sum, { charCount }) => sum + charCount, 0);
    return { count: own.length, percent: total ? Math.round((size / total) * 100) : 0 };
  };
  return { human: shareOf('human'), suspect: shareOf('suspect'), ai: shareOf('ai') };
}
