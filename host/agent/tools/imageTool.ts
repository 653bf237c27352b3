import { randomUUID } from 'node:crypto';
import { mkdir, realpath, stat, writeFile } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectRecord } from '../../../shared/records/project';
import type { GeneratedImageFile } from '../../../shared/records/runEvent';
import { readPlainFile } from '../../disk/plainFile';
import { isInside, resolveWritablePath } from '../../disk/projectPaths';
import { reachFolder } from '../../disk/reachFolder';
import type { AskService } from './serviceRequest';
import { objectSchema, requiredText, textField } from './toolArguments';
import type { BusinessTool } from './toolCalls';

interface ImageToolInput {
  readonly model: string;
  readonly project: ProjectRecord;
  /** The pictures that came with the message; they may lie outside the project. */
  readonly attachments: readonly string[];
  onImages(files: readonly GeneratedImageFile[]): unknown;
}

const FOLDER = '成品/图片';
const MAX_REFERENCES = 8;
const MAX_REFERENCE_BYTES = 20 * 1024 * 1024;
const MAX_RESULT_BYTES = 32 * 1024 * 1024;

const REFERENCE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
};

const INPUT_SCHEMA = objectSchema(
  {
    prompt: textField(),
    referencePaths: { type: 'array', items: textField(), maxItems: MAX_REFERENCES },
    aspectRatio: textField(),
    size: textField({ enum: ['1K', '2K', '4K'] }),
  },
  ['prompt'],
);

const toImagePart = (url: string) => ({ type: 'image_url', image_url: { url } });

async function readReference(path: unknown, folder: string, attachments: readonly string[]) {
  if (typeof path !== 'string') throw new Error('参考图路径无效');
  const file = await realpath(resolve(folder, path));
  if (!attachments.includes(file) && !isInside(folder, file)) {
    throw new Error('参考图不属于当前项目或附件');
  }
  const type = REFERENCE_TYPES[extname(file).toLowerCase()];
  if (!type) throw new Error('不支持的参考图格式');
  if ((await stat(file)).size > MAX_REFERENCE_BYTES) throw new Error('参考图过大');
  return toImagePart(`data:${type};base64,${(await readPlainFile(file)).toString('base64')}`);
}

/** The addresses of the pictures in a reply, in their order. */
function imagesIn(reply: unknown): string[] {
  const choices = isRecord(reply) ? listOf(reply.choices) : [];
  return choices.flatMap((choice) => {
    const message = isRecord(choice) && choice.message;
    return listOf(isRecord(message) && message.images).flatMap((image) => {
      const address = isRecord(image) && isRecord(image.image_url) && image.image_url.url;
      return typeof address === 'string' ? address : [];
    });
  });
}

function decodeImage(address: string) {
  const [, type] = /^data:image\/(png|jpeg|webp);base64,/.exec(address) ?? [];
  const data = address.slice(address.indexOf(',') + 1);
  if (!type || !data || /[^A-Za-z0-9+/=]/.test(data)) {
    throw new Error('图片服务返回了不受支持的图片格式');
  }
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length > MAX_RESULT_BYTES) throw new Error('生成图片过大');
  return { bytes, extension: type === 'jpeg' ? 'jpg' : type };
}

export const imageTool = (input: ImageToolInput, ask: AskService): BusinessTool => ({
  name: 'image_generate',
  description: '生成图片并保存到当前项目。返回项目相对路径。',
  inputSchema: INPUT_SCHEMA,
  call: async (args) => {
    const projectFolder = await reachFolder(input.project.folderPath);
    const folder = await resolveWritablePath(input.project, FOLDER).catch(() => {
      throw new Error('图片目录不能指向项目外部');
    });
    await mkdir(folder, { recursive: true });
    const attachments = await Promise.all(input.attachments.map((path) => realpath(path)));
    const content: unknown[] = [{ type: 'text', text: requiredText(args, 'prompt', 10_000) }];
    const references = listOf(args.referencePaths);
    if (references.length > MAX_REFERENCES) throw new Error('参考图过多');
    for (const path of references) {
      content.push(await readReference(path, projectFolder, attachments));
    }

    const reply = await ask('/chat/completions', {
      model: input.model,
      stream: false,
      modalities: ['image'],
      n: 1,
      messages: [{ role: 'user', content }],
      image_config: {
        image_size: args.size || '2K',
        ...(args.aspectRatio ? { aspect_ratio: args.aspectRatio } : {}),
      },
    });

    const files: GeneratedImageFile[] = [];
    for (const address of imagesIn(reply)) {
      const { bytes, extension } = decodeImage(address);
      const name = `${randomUUID()}.${extension}`;
      await writeFile(join(folder, name), bytes, { flag: 'wx' });
      files.push({ path: `${FOLDER}/${name}`, name });
    }
    if (files.length === 0) throw new Error('图片服务未返回图片');
    await input.onImages(files);
    return { files };
  },
});
