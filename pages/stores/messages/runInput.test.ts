import { expect, test } from 'vitest';
import type { ExpertRecord } from '../../../shared/records/expert';
import { buildExpertOptions, expertInForce, FREE_MODE } from '../conversationModes';
import { buildAgentRunInput } from './runInput';

const expert = (id: string, fields: Partial<ExpertRecord> = {}): ExpertRecord => ({
  id,
  name: id,
  skillNames: [],
  samplePrompts: [],
  promptMode: 'append',
  enabled: true,
  ...fields,
});
const input = (fields: Partial<Parameters<typeof buildAgentRunInput>[0]>) =>
  buildAgentRunInput({
    projectId: 'work',
    conversationId: 'talk',
    clientRunId: 'run',
    instruction: '写开头',
    ...fields,
  });

test('files and skills come out of the text, attachments follow', () => {
  const image = { id: 'i', kind: 'image', label: '草图.png' } as const;
  const { references, skillNames, ...rest } = input({
    conversationMode: FREE_MODE,
    instruction: '@正文/第 1 章.md，参考 @图书馆/北岭旧案 用 /expert-writer 改，别学 @张三 /goal',
    projectPaths: ['正文/第 1 章.md'],
    externalReferences: [image],
    model: ' standard ',
  });
  expect(references).toEqual([
    { id: 'queue:inline', kind: 'file', label: '正文/第 1 章.md', path: '正文/第 1 章.md' },
    image,
  ]);
  expect(skillNames).toEqual(['expert-writer']);
  expect(rest.model).toBe('standard');
  expect(Object.keys(rest).filter((key) => /expert|allowed|writingModel/i.test(key))).toEqual([]);
});

test.each([
  ['expert-writer', { expertName: '写作专家', allowedSkillNames: ['expert-writer'] }],
  // One that the service has, while it is away.
  ['drama', { expertId: 'drama', expertName: '写作专家', allowedSkillNames: ['expert-writer'] }],
  ['editor', { expertName: 'editor', allowedSkillNames: ['a', 'b'], expertPromptMode: 'replace' }],
  ['local-expert-1', { localExpertId: 'local-expert-1', allowedSkillNames: [] }],
])('the mode %s brings its expert', (conversationMode, expected) => {
  const editor = expert('editor', {
    skillNames: [' a', 'b', 'a', ''],
    systemPrompt: ' 严格 ',
    promptMode: 'replace',
  });
  expect(input({ conversationMode, experts: [editor] })).toMatchObject(expected);
});

test('modes stand in their order, the free one last', () => {
  const experts = [
    expert('b', { sortOrder: 2 }),
    expert('乙'),
    expert('甲'),
    expert('off', { enabled: false }),
  ];
  expect(buildExpertOptions(experts).map(({ value }) => value)).toEqual(['甲', '乙', 'b', 'free']);
});

test.each([
  ['drama', 'drama'],
  ['away', 'drama'],
  ['retired', 'drama'],
  ['local-expert-1', 'local-expert-1'],
  [FREE_MODE, FREE_MODE],
])('a conversation with %s is answered by %s', (mode, answering) => {
  const experts = [expert('retired', { enabled: false }), expert('drama'), expert('editor')];
  expect(expertInForce(mode, experts)).toBe(answering);
  expect(expertInForce(mode, [])).toBe(mode);
});
