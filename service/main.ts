import { createServer, type Server } from 'node:http';
import { createListener, type ServiceOptions } from './index';
import { languageModelOf } from './languageModel';

// The command that starts this process has opened the door already, so that its address is known
// at once; whoever knocks meanwhile waits there.
process.once(
  'message',
  (places: Pick<ServiceOptions, 'folder' | 'address' | 'styles'>, door: Server) => {
    const listener = createListener({
      ...places,
      model: languageModelOf(process.env),
      isControllable: process.env.INKLOOM_SERVICE_CONTROL === '1',
    });
    // The usage of a long conversation is asked with a long address.
    createServer({ maxHeaderSize: 64 * 1024 }, listener).listen(door);
  },
);
process.once('disconnect', () => process.exit(0));
