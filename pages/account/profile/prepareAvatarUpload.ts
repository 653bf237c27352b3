export const AVATAR_TYPES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp'];

const MAX_BYTES = 10 * 1024 * 1024;
const SIDE = 256;
const QUALITY = 0.86;

export interface AvatarUpload {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mimeType: string;
  /** Whoever shows it releases it. */
  readonly previewUrl: string;
}

/** The largest square in the middle of a picture. */
export function centredSquare({
  width,
  height,
}: {
  readonly width: number;
  readonly height: number;
}) {
  const side = Math.min(width, height);
  return { x: (width - side) / 2, y: (height - side) / 2, side };
}

/** Says why a file cannot become an avatar. */
export function avatarProblem({ type, size }: Pick<File, 'type' | 'size'>): string | undefined {
  if (!AVATAR_TYPES.includes(type)) return '请选择 JPG、PNG 或 WebP 图片';
  return size > MAX_BYTES ? '原始图片不能超过 10MB' : undefined;
}

export async function prepareAvatarUpload(file: File): Promise<AvatarUpload> {
  const problem = avatarProblem(file);
  if (problem) throw new Error(problem);
  const bitmap = await createImageBitmap(file).catch(() => {
    throw new Error('头像处理失败，请重试');
  });
  try {
    const canvas = new OffscreenCanvas(SIDE, SIDE);
    const context = canvas.getContext('2d');
    if (!context) throw new Error('当前环境不支持头像处理');
    const { x, y, side } = centredSquare(bitmap);
    // A clear ground would turn black in a format that knows none.
    context.fillStyle = '#fff';
    context.fillRect(0, 0, SIDE, SIDE);
    context.imageSmoothingQuality = 'high';
    context.drawImage(bitmap, x, y, side, side, 0, 0, SIDE, SIDE);
    const image = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY }).catch(() => {
      throw new Error('头像压缩失败');
    });
    const bytes = new Uint8Array(await image.arrayBuffer());
    return { bytes, mimeType: image.type, previewUrl: URL.createObjectURL(image) };
  } finally {
    bitmap.close();
  }
}
