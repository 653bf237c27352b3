interface DownloadRules {
  /** In bytes; whatever holds more is refused as soon as that is known. */
  readonly most: number;
  readonly tooLarge: string;
  readonly timeoutMs: number;
  readonly refused: (response: Response) => string;
  /** Whether the address alone may answer. */
  readonly isFixed?: boolean;
}

async function* bodyOf(response: Response): AsyncGenerator<Uint8Array> {
  try {
    for await (const bytes of response.body ?? []) yield bytes;
  } catch (cause) {
    throw new Error('下载中断，请检查网络后重试。', { cause });
  }
}

/** Fetches a file whole into memory. */
export async function download(
  address: URL | string,
  { most, tooLarge, timeoutMs, refused, isFixed = false }: DownloadRules,
): Promise<Buffer> {
  const response = await fetch(address, {
    credentials: 'omit',
    redirect: isFixed ? 'error' : 'follow',
    signal: AbortSignal.timeout(timeoutMs),
  }).catch((cause) => {
    throw new Error('下载失败，请检查网络后重试。', { cause });
  });
  const parts: Uint8Array[] = [];
  let size = Number(response.headers.get('Content-Length')) > most ? Number.POSITIVE_INFINITY : 0;
  if (!response.ok || !response.body || size > most) await response.body?.cancel();
  if (!response.ok || !response.body) throw new Error(refused(response));
  if (size > most) throw new Error(tooLarge);
  for await (const bytes of bodyOf(response)) {
    size += bytes.length;
    if (size > most) throw new Error(tooLarge);
    parts.push(bytes);
  }
  return Buffer.concat(parts);
}
