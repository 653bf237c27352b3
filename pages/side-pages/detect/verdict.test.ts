import { expect, test } from 'vitest';
import { segmentDetectText } from '../../../shared/detectSegments';
import { DETECT_SAMPLE_TEXT } from './sampleText';
import { detectTone, sharesOf } from './verdict';

test('the sample is one segment', () => {
  expect(DETECT_SAMPLE_TEXT).toHaveLength(914);
  expect(segmentDetectText(DETECT_SAMPLE_TEXT)).toHaveLength(1);
});

test('scores have a tone, and the tones a share of the text', () => {
  expect([0.4999, 0.5, 0.9899, 0.99].map(detectTone)).toEqual([
    'human',
    'suspect',
    'suspect',
    'ai',
  ]);
  const segment = { order: 1, position: [0, 0] as const };
  const segments = [
    { ...segment, aigcScore: 0.1, charCount: 500 },
    { ...segment, aigcScore: 0.2, charCount: 250 },
    { ...segment, aigcScore: 1, charCount: 250 },
  ];
  expect(sharesOf(segments)).toEqual({
    human: { count: 2, percent: 75 },
    suspect: { count: 0, percent: 0 },
    ai: { count: 1, percent: 25 },
  });
  expect(sharesOf([]).human.percent).toBe(0);
});
