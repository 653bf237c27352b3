// The workbench with pages that follow their sources: `npm run dev`.
import { join } from 'node:path';
import { runWorkbench } from './workbench.mjs';

/** @param {string} root */
async function serveSources(root) {
  const { createServer } = await import('vite');
  const server = await createServer({
    root: join(root, 'pages'),
    configFile: join(root, 'vite.config.ts'),
  });
  await server.listen();
  if (!server.httpServer) throw new Error('页面服务没有启动。');
  return /** @type {import('node:http').Server} */ (server.httpServer);
}

await runWorkbench({ parts: ['host', 'service'], servePages: serveSources });
