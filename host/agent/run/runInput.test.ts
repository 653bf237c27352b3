import { expect, test } from 'vitest';
import { normalizeAgentRunInput } from './runInput';

const NORMAL = {
  projectId: 'p',
  instruction: ' 写第一章 ',
  messageSource: 'manual',
  imageGenerationEnabled: false,
  language: 'zh-CN',
  skillNames: [],
  references: [],
  outputKind: 'assistant-response',
};

test.each([
  ['the least that is needed', {}, {}],
  ['blank models are none', { model: ' ', writingModel: ' w ' }, { writingModel: 'w' }],
  ['only true allows images', { imageGenerationEnabled: 1 }, {}],
  ['a blank language', { language: ' ' }, {}],
  ['a language keeps its blanks', { language: ' en ' }, { language: ' en ' }],
  [
    'an expert without skills',
    { allowedSkillNames: [], skillNames: ['a', 1] },
    { allowedSkillNames: [], skillNames: ['a'] },
  ],
  ['no scope at all', { allowedSkillNames: 'a', skillNames: 'a' }, {}],
  [
    'replacing by nothing',
    { expertPromptMode: 'replace', expertSystemPrompt: ' ' },
    { expertPromptMode: 'replace' },
  ],
  ['a mode without a prompt', { expertPromptMode: 'append' }, {}],
  [
    'a prompt without a mode',
    { expertSystemPrompt: ' x ' },
    { expertSystemPrompt: 'x', expertPromptMode: 'append' },
  ],
  ['a snapshot of unknown form', { runMessage: { userMessage: 'x' } }, {}],
])('a run input: %s', (_what, given, expected) => {
  const raw = { projectId: 'p', instruction: ' 写第一章 ', ...given };
  expect(normalizeAgentRunInput(raw)).toEqual({ ...NORMAL, ...expected });
});

test('the older form has a brief and a mode', () => {
  const raw = { projectId: 'p', brief: '写', mode: 'draft', skillNames: ['a'], clientRunId: 'r' };
  expect(normalizeAgentRunInput(raw)).toEqual({
    ...NORMAL,
    instruction: '写',
    outputKind: 'draft',
  });
});
