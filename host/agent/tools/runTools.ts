import type { JsonRecord } from '../../../shared/jsonValues';
import { objectSchema, textField } from './toolArguments';
import type { BusinessTool } from './toolCalls';

type Handler = BusinessTool['call'];

/** What only the run itself can do. A tool is offered when its handler is there. */
export interface RunToolHandlers {
  readonly ask?: Handler;
  readonly subagent?: Handler;
  readonly siteRead?: Handler;
  readonly site?: Handler;
  readonly goal?: Handler;
}

const listField = (items: JsonRecord, more: JsonRecord = {}) => ({ type: 'array', items, ...more });
const anyObject = { type: 'object' };

const option = objectSchema(
  {
    id: textField(),
    label: textField(),
    description: textField(),
    recommended: { type: 'boolean' },
  },
  ['id', 'label'],
);

const question = objectSchema(
  {
    id: textField(),
    question: textField(),
    type: textField({ enum: ['single', 'multiple', 'text'] }),
    options: listField(option),
  },
  ['id', 'question'],
);

const task = objectSchema(
  {
    idempotencyKey: textField(),
    title: textField(),
    instruction: textField(),
    purpose: textField({
      enum: ['verification', 'research', 'critique', 'implementation-check', 'implementation'],
    }),
  },
  ['idempotencyKey', 'title', 'instruction', 'purpose'],
);

const edit = objectSchema(
  {
    path: textField(),
    op: textField({ enum: ['set', 'merge', 'append', 'delete'] }),
    value: {},
    fields: anyObject,
  },
  ['path'],
);

type Definition = Omit<BusinessTool, 'call'> & { readonly handler: keyof RunToolHandlers };

const definitions: readonly Definition[] = [
  {
    handler: 'ask',
    name: 'inkloom_ask_user',
    description: '向用户提出需要选择的问题并等待回答。',
    inputSchema: objectSchema({ questions: listField(question, { minItems: 1, maxItems: 6 }) }, [
      'questions',
    ]),
  },
  {
    handler: 'subagent',
    name: 'quenda_subagent_run',
    description:
      '执行用户或 Skill 明确要求的独立子任务。每项提供稳定 idempotencyKey、title、instruction、purpose。',
    inputSchema: objectSchema({ tasks: listField(task, { minItems: 1, maxItems: 8 }) }, ['tasks']),
  },
  {
    handler: 'siteRead',
    name: 'inkloom_project_site_read',
    description:
      '读当前项目总控的真实 JSON。省略 path 返回整份 domain.json；带 path 只返回该行/字段的值。sitemap 里已给出 path。',
    inputSchema: objectSchema({
      path: textField({
        description: '可选：以 / 开头的路径，如 /archive/characters/roles[周浔]。',
      }),
      mode: textField({ enum: ['json', 'sitemap'] }),
    }),
  },
  {
    handler: 'site',
    name: 'inkloom_project_site_update',
    description:
      '按 path 修改项目总控。用 edits 提交本轮的增量，宿主按路径合并，没提到的行保留；需要值先调用 inkloom_project_site_read。',
    inputSchema: objectSchema({
      edits: listField(edit, { maxItems: 200 }),
      profile: anyObject,
      archive: anyObject,
      view: anyObject,
      todos: listField(anyObject),
      cover: textField(),
      drama: anyObject,
    }),
  },
  {
    handler: 'goal',
    name: 'inkloom_goal_create',
    description: '仅当用户明确要求持续推进长期目标时创建规划状态的目标，不能自行确认或执行。',
    inputSchema: objectSchema({ objective: textField({ maxLength: 10_000 }) }, ['objective']),
  },
];

export const runTools = (handlers: RunToolHandlers): BusinessTool[] =>
  definitions.flatMap(({ handler, ...definition }) => {
    const call = handlers[handler];
    return call ? { ...definition, call } : [];
  });
