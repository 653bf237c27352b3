import { createServer } from 'node:http';
import { Server, Socket } from 'node:net';
import { createListener, type ServiceOptions } from './index';
import { languageModelOf } from './languageModel';

interface Places
  extends Pick<ServiceOptions, 'folder' | 'address' | 'key' | 'styles' | 'packages'> {
  /** Whether the command that starts this process takes the links into the workbench. */
  readonly givesLinks: boolean;
}

// The command that starts this process has opened the door already, so that its address is known at
// once. It hands the door over when asked, and then everyone who came before.
process.once('message', ({ givesLinks, ...places }: Places) => {
  const listener = createListener({
    ...places,
    openLink: givesLinks ? (link) => process.send?.(link) : undefined,
    model: languageModelOf(process.env),
    isControllable: process.env.INKLOOM_SERVICE_CONTROL === '1',
  });
  // The usage of a long conversation is asked with a long address.
  const service = createServer({ maxHeaderSize: 64 * 1024 }, listener);
  process.on('message', (_: unknown, handle: unknown) => {
    if (handle instanceof Server) service.listen(handle);
    if (handle instanceof Socket) service.emit('connection', handle);
  });
  process.send?.('ready');
});
process.once('disconnect', () => process.exit(0));
