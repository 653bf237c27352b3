import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { openAgent } from '../e2e/agentTurn';
import { localAiBridge } from '../host/relay/localAiBridge';
import { startService } from './service.mjs';

async function work(folder: string, prompt: string): Promise<void> {
  const data = await mkdtemp(join(tmpdir(), 'inkloom-turn-'));
  const env = { ...process.env, INKLOOM_SERVICE_CONTROL: '1' };
  const service = await startService(process.cwd(), join(data, 'service'), env);
  const stop = new AbortController();
  process.on('SIGINT', () => stop.abort(new Error('已停止。')));
  const begin = performance.now();
  try {
    const { runTurn } = await openAgent(service);
    await runTurn({
      // npm runs this in the project's own folder.
      folder: resolve(process.env.INIT_CWD ?? '', folder),
      home: join(data, 'agent'),
      prompt,
      signal: stop.signal,
      onEvent: (event) => {
        const time = `${Math.round(performance.now() - begin)}`.padStart(6);
        console.log(`${time} ms  ${JSON.stringify(event)}`);
      },
    });
  } catch (error) {
    console.error(stop.signal.aborted ? '已停止。' : (error as Error).message);
    process.exitCode = 1;
  } finally {
    await localAiBridge.close();
    service.stop();
    await rm(data, { recursive: true, force: true, maxRetries: 10 });
  }
}

const [folder, prompt] = process.argv.slice(2);
if (folder && prompt) await work(folder, prompt);
else {
  console.error('用法：npm run turn -- 作品目录 "写第一章的开头"');
  process.exitCode = 1;
}
