import { HTTPException } from 'hono/http-exception';

/** Ends a request with a sentence that the author will read. */
export const refuse = (
  status: 402 | 403 | 404 | 409 | 410 | 413 | 422 | 429 | 501 | 502,
  text: string,
) => new HTTPException(status, { message: text });

/** What an error of the service's own disk says to the author; undefined for any other. */
export const diskRefusal = (error: unknown): string | undefined =>
  ['ENOSPC', 'EDQUOT'].includes(`${(error as NodeJS.ErrnoException).code}`)
    ? '磁盘空间不足，请清理后重试。'
    : undefined;
