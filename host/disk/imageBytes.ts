import { refuseLargeImage } from '../../shared/imageLimit';

export interface CheckedImage {
  readonly bytes: Uint8Array;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
}

const MAX_DIMENSION = 2048;

/** Loaded with the first picture: most runs have none. */
const loadSharp = async () => (await import('sharp')).default;

const beginsWith = (bytes: Uint8Array, text: string, at = 0) =>
  Buffer.from(bytes.subarray(at, at + text.length)).toString('latin1') === text;

/** A picture's type by its content: names and declarations are often wrong. */
function typeOf(bytes: Uint8Array): string | undefined {
  if (beginsWith(bytes, '\x89PNG\r\n\x1a\n')) return 'image/png';
  if (beginsWith(bytes, '\xff\xd8\xff')) return 'image/jpeg';
  if (beginsWith(bytes, 'GIF87a') || beginsWith(bytes, 'GIF89a')) return 'image/gif';
  if (beginsWith(bytes, 'RIFF') && beginsWith(bytes, 'WEBP', 8)) return 'image/webp';
  return undefined;
}

/** The size as the picture is seen: a camera that was held upright notes only how to turn it. */
async function sizeOf(bytes: Uint8Array) {
  const sharp = await loadSharp();
  try {
    const image = sharp(bytes);
    const { autoOrient } = await image.metadata();
    // The head can be whole where the rest is not.
    await image.resize(1).toBuffer();
    return autoOrient;
  } catch {
    throw new Error('图片已损坏或无法解码。');
  }
}

export async function checkImage(bytes: Uint8Array, declaredType = ''): Promise<CheckedImage> {
  if (bytes.length === 0) throw new Error('图片内容为空。');
  refuseLargeImage(bytes.length);
  const mimeType = typeOf(bytes);
  if (!mimeType) throw new Error('仅支持 JPEG、PNG、GIF 和 WebP 图片。');
  const declared = declaredType.toLowerCase().replace(/^image\/jpg$/, 'image/jpeg');
  if (declared && declared !== mimeType) throw new Error('图片声明格式与实际内容不一致。');
  const { width, height } = await sizeOf(bytes);
  if (!(width > 0 && height > 0)) throw new Error('无法读取图片尺寸。');
  return { bytes, mimeType, width, height };
}

/**
 * The picture as it is when it fits, else as a smaller JPEG; none when even that is too large. Every
 * attempt starts from the first reduction, so that losses do not add up.
 */
export async function fitImage(
  image: CheckedImage,
  budget: number,
): Promise<CheckedImage | undefined> {
  const longest = Math.max(image.width, image.height);
  if (longest <= MAX_DIMENSION && image.bytes.length <= budget) return image;

  const sharp = await loadSharp();
  const scaled = (size: number, factor: number) => Math.max(1, Math.round(size * factor));
  const scale = Math.min(1, MAX_DIMENSION / longest);
  let width = scaled(image.width, scale);
  let height = scaled(image.height, scale);
  const { data, info } = await sharp(image.bytes)
    .autoOrient()
    .resize(width, height, { fit: 'fill' })
    // Drawings often have no background; JPEG would make it black.
    .flatten({ background: '#fff' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  const encode = (quality: number) =>
    sharp(data, { raw: info }).resize(width, height, { fit: 'fill' }).jpeg({ quality }).toBuffer();

  let bytes = await encode(85);
  for (const quality of [80, 72, 64, 56]) {
    if (bytes.length <= budget) break;
    const factor = Math.min(0.85, 0.92 * Math.sqrt(budget / bytes.length));
    width = scaled(width, factor);
    height = scaled(height, factor);
    bytes = await encode(quality);
  }
  return bytes.length <= budget ? { bytes, mimeType: 'image/jpeg', width, height } : undefined;
}
