import { Readable } from 'node:stream';
import { isRecord, type JsonRecord, parseJson } from '../../shared/jsonValues';
import { streamFromEndpoint } from '../../shared/ownEndpoint/askEndpoint';
import { type FetchUpstream, postUpstream } from './upstream';

async function* toFrames(events: AsyncIterable<JsonRecord>) {
  for await (const event of events) yield Buffer.from(`data: ${JSON.stringify(event)}\n\n`);
}

/**
 * Asks an endpoint of the author's own. Whatever it answers arrives as the stream that the maker's
 * service would send.
 */
export const askOwnEndpoint: FetchUpstream = async (address, asked) => {
  const request = parseJson(`${asked.body}`);
  const events = streamFromEndpoint(
    {
      url: address,
      key: asked.headers.Authorization?.replace('Bearer ', '') ?? '',
      post: async (body) => {
        const reply = await postUpstream(address, { ...asked, body });
        return { status: reply.statusCode ?? 0, body: reply };
      },
    },
    isRecord(request) ? request : {},
  );
  const headers = { 'content-type': 'text/event-stream' };
  return Object.assign(Readable.from(toFrames(events)), { statusCode: 200, headers });
};
