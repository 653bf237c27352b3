import { createServer, type Server } from 'node:http';
import { createListener, type ServiceOptions } from './index';

// The command that starts this process has opened the door already, so that its address is known
// at once; whoever knocks meanwhile waits there.
process.once('message', (options: ServiceOptions, door: Server) => {
  createServer(createListener(options)).listen(door);
});
process.once('disconnect', () => process.exit(0));
