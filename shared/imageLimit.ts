/** The largest picture that a page shows and a message takes. */
export const MAX_IMAGE_BYTES = 25 * 1024 * 1024;

export function refuseLargeImage(byteSize: number): void {
  if (byteSize > MAX_IMAGE_BYTES) throw new Error('单张原始图片不能超过 25 MB。');
}

/** A message takes no more pictures. */
export const MAX_IMAGE_COUNT = 5;
