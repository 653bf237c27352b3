import { isFilledText, isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import { isCutShort } from '../../../shared/ownEndpoint/usualAnswer';
import type { DesktopAiAccess, WritingTool } from '../../../shared/records/aiAccess';
import type { AskService } from './serviceRequest';
import { closedSchema, requiredText, textField } from './toolArguments';
import type { BusinessTool } from './toolCalls';
import { writingToolSpecs } from './writingToolDefinitions';

const MAX_CONTEXT = 500_000;
/** Else half a chapter would pass for a whole one. */
const UNFINISHED = '\n\n（写作模型没有写完，文字在这里中断。请接着写完，不要把这句话留在文稿里。）';

/** What a call of the newer form asks for when it brings no brief. */
const MODE_INSTRUCTIONS: Readonly<Record<string, string>> = {
  setting: '写世界设定',
  character: '写人物卡与索引',
  volume: '写卷纲',
  chapter: '写章纲',
};

const textSchema = closedSchema({
  protocolVersion: {
    type: 'integer',
    enum: [2],
    description: '新版写作协议固定为 2；不带时按旧 brief/context/constraints 处理',
  },
  mode: textField({
    enum: Object.keys(MODE_INSTRUCTIONS),
    description:
      'setting 工具：setting 写世界规则、character 写人物卡；outline 工具：volume 写卷纲、chapter 写章纲',
  }),
  brief: textField({ description: '本次要写什么' }),
  context: textField({ description: '按段标题装好的材料原文' }),
  constraints: {
    anyOf: [{ type: 'object' }, { type: 'string' }],
    description: '字数、格式与禁区',
  },
});

function instructionOf(args: JsonRecord, systemText: string): string {
  if (args.protocolVersion !== 2) return requiredText(args, 'brief', 100_000);
  if (isFilledText(args.brief)) return args.brief.trim();
  return MODE_INSTRUCTIONS[`${args.mode}`] ?? systemText;
}

function constraintsOf({ constraints }: JsonRecord): string {
  if (typeof constraints === 'string') return constraints;
  return constraints && typeof constraints === 'object' ? JSON.stringify(constraints) : '';
}

export function writingToolMessages(args: JsonRecord, systemText: string) {
  const context = typeof args.context === 'string' ? args.context.slice(0, MAX_CONTEXT) : '';
  if (args.protocolVersion === 2 && !context.trim()) {
    throw new Error('context 必填：按段标题装材料后再调用');
  }
  const constraints = constraintsOf(args);
  const content = [
    instructionOf(args, systemText),
    ...(context ? [`参考上下文：\n${context}`] : []),
    ...(constraints ? [`约束：\n${constraints}`] : []),
  ].join('\n\n');
  return [
    { role: 'system', content: systemText },
    { role: 'user', content },
  ];
}

function writtenText(reply: unknown): string {
  const [choice] = (isRecord(reply) ? listOf(reply.choices) : []).filter(isRecord);
  const { message, finish_reason } = choice ?? {};
  if (!isRecord(message) || typeof message.content !== 'string') {
    throw new Error('写作模型未返回正文');
  }
  return isCutShort(finish_reason) ? message.content + UNFINISHED : message.content;
}

/** Hands a writing step to a model that does nothing else; one tool for each that was granted. */
export function writingTools(
  granted: Partial<DesktopAiAccess['writingTools']> = {},
  ask: AskService,
): BusinessTool[] {
  return (Object.keys(writingToolSpecs) as WritingTool[]).flatMap((key) => {
    const { model, systemPrompt } = granted[key] ?? {};
    if (!model) return [];
    const { description, role } = writingToolSpecs[key];
    return {
      name: `inkloom-write-${key}`,
      description,
      inputSchema: textSchema,
      call: async (args) => {
        const messages = writingToolMessages(args, systemPrompt || role);
        return writtenText(await ask('/chat/completions', { model, stream: false, messages }));
      },
    };
  });
}
