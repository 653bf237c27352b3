const MAX_FRAME_LENGTH = 8 * 1024 * 1024;

const dataOf = (frame: string) =>
  frame
    .split('\n')
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trim())
    .join('\n');

/**
 * Cuts a stream of server-sent events into its frames: takes the next bytes, answers the data of
 * every frame that they complete.
 */
export function createFrameReader(): (bytes: Uint8Array) => string[] {
  const decoder = new TextDecoder();
  let pending = '';
  return (bytes) => {
    pending = (pending + decoder.decode(bytes, { stream: true })).replaceAll('\r\n', '\n');
    if (pending.length > MAX_FRAME_LENGTH) throw new Error('模型流事件过大');
    const frames = pending.split('\n\n');
    pending = frames.pop() ?? '';
    return frames.map(dataOf).filter((data) => data && data !== '[DONE]');
  };
}
