import type { DetectResult } from '../shared/records/account';

/** Turns of phrase that language models reach for far more often than authors do. */
const STOCK_PHRASES =
  /不是[^，。]{1,16}而是|仿佛|不禁|一丝|某种|与此同时|值得注意的是|总而言之|综上所述|首先|其次|最后|此外|然而|宛如|犹如|深吸一口气|嘴角(?:微微)?(?:上扬|勾起)|空气(?:仿佛|似乎)?凝固/g;

const clamp = (value: number) => Math.min(1, Math.max(0, value));

/** How much the lengths of the sentences differ: people vary them more than machines. */
function variation(sentences: readonly string[]): number {
  const lengths = sentences.map((sentence) => sentence.length);
  const mean = lengths.reduce((total, length) => total + length, 0) / lengths.length;
  const variance =
    lengths.reduce((total, length) => total + (length - mean) ** 2, 0) / lengths.length;
  return Math.sqrt(variance) / mean;
}

/**
 * A rough measure of how mechanical a passage reads, from 0 to 1. It knows no model: it only sees
 * even sentences and stock phrases.
 */
export function mechanicalScore(text: string): number {
  const sentences = text.split(/[。！？!?…\n]+/).filter((sentence) => sentence.trim());
  if (sentences.length === 0) return 0;
  const evenness = sentences.length < 3 ? 0.3 : clamp(1 - variation(sentences) / 0.8);
  const phrases = (text.match(STOCK_PHRASES) ?? []).length / (text.length / 100);
  return Math.round(clamp(evenness * 0.5 + clamp(phrases / 2) * 0.5) * 100) / 100;
}

/** Rates a text as a whole and paragraph by paragraph. */
export function rateText(text: string): Omit<DetectResult, 'chargedPoints'> {
  const segments = [...text.matchAll(/[^\n]+/g)]
    .filter(([paragraph]) => paragraph.trim())
    .map(({ 0: paragraph, index }, order) => ({
      order,
      aigcScore: mechanicalScore(paragraph),
      charCount: paragraph.length,
      position: [index, index + paragraph.length] as const,
    }));
  return {
    overall: { aigcScore: mechanicalScore(text) },
    charCount: text.length,
    segmentCount: segments.length,
    segments,
  };
}
