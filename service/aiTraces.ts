import { detectPassages } from '../shared/detectSegments';
import { clamp, sumOf } from '../shared/numbers';
import type { DetectResult } from '../shared/records/account';

/** Turns of phrase that language models reach for far more often than authors do. */
const STOCK_PHRASES =
  /不是[^，。]{1,16}而是|仿佛|不禁|一丝|某种|与此同时|值得注意的是|总而言之|综上所述|首先|其次|最后|此外|然而|宛如|犹如|深吸一口气|嘴角(?:微微)?(?:上扬|勾起)|空气(?:仿佛|似乎)?凝固/g;

const asShare = (value: number) => clamp(value, 0, 1);

/** How much the lengths of the sentences differ: people vary them more than machines. */
function variation(sentences: readonly string[]): number {
  const lengths = sentences.map((sentence) => sentence.length);
  const mean = sumOf(lengths, (length) => length) / lengths.length;
  const variance = sumOf(lengths, (length) => (length - mean) ** 2) / lengths.length;
  return Math.sqrt(variance) / mean;
}

/**
 * A rough measure of how mechanical a passage reads, from 0 to 1. It knows no model: it only sees
 * even sentences and stock phrases.
 */
export function mechanicalScore(text: string): number {
  const sentences = text.split(/[。！？!?…\n]+/).filter((sentence) => sentence.trim());
  if (sentences.length === 0) return 0;
  const evenness = sentences.length < 3 ? 0.3 : asShare(1 - variation(sentences) / 0.8);
  const phrases = (text.match(STOCK_PHRASES) ?? []).length / (text.length / 100);
  return Math.round(asShare(evenness * 0.5 + asShare(phrases / 2) * 0.5) * 100) / 100;
}

/**
 * Moves what is clear towards the ends of the scale: a text that shows every second trace is as good
 * as certain.
 */
function stretched(score: number): number {
  const place = asShare((score - 0.1) / 0.5);
  return Math.round(place * place * (3 - 2 * place) * 10_000) / 10_000;
}

/** Rates a text passage by passage, and as a whole by what these weigh. */
export function rateText(text: string): Omit<DetectResult, 'chargedPoints'> {
  const segments = detectPassages(text).map((passage, index) => ({
    order: index + 1,
    aigcScore: stretched(mechanicalScore(passage.text)),
    charCount: passage.end - passage.start,
    position: [passage.start, passage.end] as const,
  }));
  const weight = sumOf(segments, ({ charCount }) => charCount);
  const weighed = sumOf(segments, ({ aigcScore, charCount }) => aigcScore * charCount);
  return {
    overall: { aigcScore: weight && Math.round((weighed / weight) * 10_000) / 10_000 },
    charCount: text.length,
    segmentCount: segments.length,
    segments,
  };
}
