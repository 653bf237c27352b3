import { createHash } from 'node:crypto';
import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';
import { checkImage, fitImage } from '../disk/imageBytes';

const MAX_REQUEST_IMAGES = 5;
const MAX_REQUEST_IMAGE_BYTES = 4 * 1024 * 1024;
const OMITTED_IMAGE_TEXT = '[历史图片已省略]';

/** What every picture may weigh, whatever the others do. Base64 rounds up to the next three bytes. */
const IMAGE_SHARE = Math.floor(MAX_REQUEST_IMAGE_BYTES / MAX_REQUEST_IMAGES / 3) * 3;

export const isImagePart = (part: unknown): part is JsonRecord =>
  isRecord(part) && part.type === 'input_image';

type AddressedImage = JsonRecord & { image_url: string };

/** The pictures of authors and tools, the oldest first. */
const imagesOf = (input: readonly JsonRecord[]) =>
  input
    .flatMap((item) => [...listOf(item.content), ...listOf(item.output)])
    .filter(
      (part): part is AddressedImage => isImagePart(part) && typeof part.image_url === 'string',
    );

/** The decoded size of an image that travels inside its own address; any other weighs nothing. */
const byteSize = (address: string) =>
  address.startsWith('data:') && address.includes(',')
    ? Math.floor(((address.length - address.indexOf(',') - 1) * 3) / 4)
    : 0;

/** The last pictures that were reduced: every request of a thread brings them again. */
const reduced = new Map<string, string>();
const MOST_REDUCED = 4 * MAX_REQUEST_IMAGES;

async function reduce(address: string): Promise<string> {
  const digest = createHash('sha256').update(address).digest('hex');
  const known = reduced.get(digest);
  if (known) return known;
  const bytes = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64');
  const image = await fitImage(await checkImage(bytes), IMAGE_SHARE);
  if (!image) return address;
  const small = `data:${image.mimeType};base64,${Buffer.from(image.bytes).toString('base64')}`;
  const [oldest = ''] = reduced.keys();
  if (reduced.size >= MOST_REDUCED) reduced.delete(oldest);
  reduced.set(digest, small);
  return small;
}

/**
 * Makes the newest pictures of a request so small that it has room for all of them. Else the model
 * would see only an older one, and take it for the one that it is asked about.
 */
export async function reduceImages(input: readonly JsonRecord[]): Promise<void> {
  for (const image of imagesOf(input).slice(-MAX_REQUEST_IMAGES)) {
    if (byteSize(image.image_url) <= IMAGE_SHARE) continue;
    // What we cannot decode goes as it is: the model may know better.
    image.image_url = await reduce(image.image_url).catch(() => image.image_url);
  }
}

/**
 * The images of a request that its service will not take. Every request replays the whole thread,
 * so the oldest images are given up first.
 */
export function imagesToOmit(input: readonly JsonRecord[]): ReadonlySet<JsonRecord> {
  const omitted = new Set<JsonRecord>();
  let count = 0;
  let bytes = 0;
  for (const image of imagesOf(input).reverse()) {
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
