import { Hono } from 'hono';
import sharp from 'sharp';
import { isRecord, type JsonRecord, listOf } from '../shared/jsonValues';
import { messageOf } from '../shared/messageOf';
import { countTokens } from '../shared/tokenCounts';
import { type Leases, type OnRun, requireLease } from './aiRuns';
import { askLanguageModel, type LanguageModel, streamLanguageModel } from './languageModel';
import { PRACTICE_SUMMARY, practiceSteps } from './practiceScript';
import { diskRefusal } from './refusal';
import { readRecord } from './requestRecord';
import type { ServiceRun, Store } from './store';
import { lastMessageOf, type ModelStep, streamStep } from './testModel';

/** Steps for the test model; with `when`, for messages in which that text stands. */
export interface ModelScript {
  readonly when?: string;
  readonly steps: readonly ModelStep[];
}

const EVENT_STREAM = { 'Content-Type': 'text/event-stream' };

const toFrame = (event: JsonRecord) => `data: ${JSON.stringify(event)}\n\n`;

/**
 * Tells the test model its next step. It keeps its place by run: the agent shortens a long
 * conversation in the middle of its work, and the messages then no longer tell how far it is.
 */
function createPrompter(scripts: readonly ModelScript[]) {
  const unfinished = new WeakMap<ServiceRun, ModelStep[]>();
  return (request: JsonRecord, run: ServiceRun): ModelStep => {
    const tools = listOf(request.tools)
      .filter(isRecord)
      .map((tool) => (isRecord(tool.function) ? tool.function.name : undefined));
    if (tools.length === 0) return { text: PRACTICE_SUMMARY };
    const said = lastMessageOf(request.messages);
    const script =
      scripts.find(({ when }) => when && said.includes(when)) ?? scripts.find(({ when }) => !when);
    const steps = unfinished.get(run) ?? [
      ...(script?.steps ?? practiceSteps(run.userMessage, tools.includes('apply_patch'))),
    ];
    unfinished.set(run, steps);
    return steps.shift() ?? { text: '好了。' };
  };
}

/** An empty sheet of paper in the asked form. */
async function drawPicture({ image_config: config }: JsonRecord): Promise<string> {
  const ratio = isRecord(config) ? /^(\d+):(\d+)$/.exec(String(config.aspect_ratio)) : null;
  const [width, height] = ratio ? [Number(ratio[1]), Number(ratio[2])] : [1, 1];
  const scale = 1024 / Math.max(width, height);
  const picture = sharp({
    create: {
      width: Math.round(width * scale),
      height: Math.round(height * scale),
      channels: 3,
      background: '#f4ead9',
    },
  });
  return `data:image/png;base64,${(await picture.png().toBuffer()).toString('base64')}`;
}

export function chatRoutes(
  store: Store,
  leases: Leases,
  model: LanguageModel | undefined,
  scripts: readonly ModelScript[],
) {
  const use = (run: ServiceRun, used: Partial<Pick<ServiceRun, 'tokens' | 'images'>>) => {
    run.tokens += used.tokens ?? 0;
    run.images += used.images ?? 0;
    store.save();
  };

  const nextStep = createPrompter(scripts);

  async function* answerInPieces(request: JsonRecord, run: ServiceRun, signal: AbortSignal) {
    const events = model
      ? streamLanguageModel(model, request, signal)
      : streamStep(nextStep(request, run), request);
    try {
      for await (const event of events) {
        if (isRecord(event.usage)) use(run, { tokens: Number(event.usage.total_tokens) });
        yield toFrame(event);
      }
      yield 'data: [DONE]\n\n';
    } catch (error) {
      const message = diskRefusal(error);
      if (!message) throw error;
      yield toFrame({ error: { message } });
    }
  }

  async function answerAtOnce(request: JsonRecord, run: ServiceRun): Promise<JsonRecord> {
    if (listOf(request.modalities).includes('image')) {
      use(run, { images: 1 });
      return { images: [{ type: 'image_url', image_url: { url: await drawPicture(request) } }] };
    }
    use(run, { tokens: countTokens(request.messages) });
    return {
      content: `练习模型不会写作，只把要求原样交回：\n\n${lastMessageOf(request.messages)}`,
    };
  }

  return new Hono<OnRun>().post('/', requireLease(leases), async (c) => {
    const request = await readRecord(c);
    const { run } = c.var;
    const { signal } = c.req.raw;
    if (request.stream === true) {
      const stop = new AbortController();
      const pieces = answerInPieces(request, run, stop.signal);
      return c.body(textStream(pieces, stop), 200, EVENT_STREAM);
    }
    if (!model) return c.json({ choices: [{ message: await answerAtOnce(request, run) }] });
    try {
      const answer = await askLanguageModel(model, request, signal);
      if (isRecord(answer.usage)) use(run, { tokens: Number(answer.usage.total_tokens) || 0 });
      return c.json(answer);
    } catch (error) {
      return c.json({ error: { message: messageOf(error) } }, 502);
    }
  });
}

/** Texts as they come; `stop` ends whatever makes them once nobody reads any more. */
function textStream(
  texts: AsyncGenerator<string>,
  stop: AbortController,
): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder();
  return new ReadableStream({
    pull: async (controller) => {
      const { done, value } = await texts.next();
      if (done) controller.close();
      else controller.enqueue(encoder.encode(value));
    },
    cancel: async () => {
      stop.abort();
      await texts.return(undefined);
    },
  });
}
