import { HTTPException } from 'hono/http-exception';

/** Ends a request with a sentence that the author will read. */
export const refuse = (status: 402 | 403 | 404 | 409 | 410 | 413 | 422 | 501 | 502, text: string) =>
  new HTTPException(status, { message: text });
