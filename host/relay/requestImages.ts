import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';

const MAX_REQUEST_IMAGES = 5;
const MAX_REQUEST_IMAGE_BYTES = 4 * 1024 * 1024;
const OMITTED_IMAGE_TEXT = '[历史图片已省略]';

export const isImagePart = (part: unknown): part is JsonRecord =>
  isRecord(part) && part.type === 'input_image';

/** The decoded size of an image that travels inside its own address; any other weighs nothing. */
const byteSize = (address: string) =>
  address.startsWith('data:') && address.includes(',')
    ? Math.floor(((address.length - address.indexOf(',') - 1) * 3) / 4)
    : 0;

/**
 * The images of a request that its service will not take. Every request replays the whole thread,
 * so the oldest images are given up first.
 */
export function imagesToOmit(input: readonly JsonRecord[]): ReadonlySet<JsonRecord> {
  const images = input
    .flatMap((item) => [...listOf(item.content), ...listOf(item.output)])
    .filter(isImagePart);
  const omitted = new Set<JsonRecord>();
  let count = 0;
  let bytes = 0;
  for (const image of images.reverse()) {
    if (typeof image.image_url !== 'string') continue;
    const size = byteSize(image.image_url);
    if (count === MAX_REQUEST_IMAGES || bytes + size > MAX_REQUEST_IMAGE_BYTES) {
      omitted.add(image);
    } else {
      count += 1;
      bytes += size;
    }
  }
  return omitted;
}

export const toChatImage = (image: JsonRecord, omitted: ReadonlySet<JsonRecord>) =>
  omitted.has(image)
    ? { type: 'text', text: OMITTED_IMAGE_TEXT }
    : { type: 'image_url', image_url: { url: image.image_url } };
