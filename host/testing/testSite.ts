import { createHash } from 'node:crypto';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ZipFile } from 'yazl';

type Answer = Buffer | object | ((response: ServerResponse) => void);

/** A site of packages for tests: what each path answers, and which ones were asked for. */
export async function openTestSite() {
  const pages = new Map<string, Answer>();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = (request.url ?? '').slice(1);
    asked.push(path);
    const answer = pages.get(path);
    if (answer === undefined) response.writeHead(404).end();
    else if (typeof answer === 'function') answer(response);
    else response.end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    address: `http://127.0.0.1:${port}/`,
    asked,
    offer: (path: string, answer: Answer) => void pages.set(path, answer),
    close: () => server.close().closeAllConnections(),
  };
}

/** An archive of texts by path, and its checksum. */
export async function packTexts(texts: Readonly<Record<string, string>>) {
  const zip = new ZipFile();
  for (const [path, text] of Object.entries(texts)) {
    zip.addBuffer(Buffer.from(text), path, { compress: false });
  }
  zip.end();
  const parts: Buffer[] = [];
  for await (const part of zip.outputStream) parts.push(part as Buffer);
  const bytes = Buffer.concat(parts);
  const digest = createHash('sha256').update(bytes).digest('hex');
  return { bytes, digest };
}
