import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { openConversation, runCommand, teachModel } from '../e2e/conversation';
import { signIn } from '../e2e/signIn';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';

const MESSAGES = 15;

const sizeOf = (folder: string): number =>
  readdirSync(folder, { recursive: true })
    .map((path) => statSync(join(folder, String(path))))
    .reduce((sum, status) => sum + (status.isFile() ? status.size : 0), 0);

/** What the agent program keeps of one conversation. */
export async function conversationSize(): Promise<readonly Figure[]> {
  const workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  await signIn(workbench);
  const conversation = await openConversation(workbench, '十五问');
  await teachModel(workbench, '再压一遍', [
    { tools: [runCommand('cat README.md')] },
    { text: '压好了，少了四十个字。' },
  ]);
  for (let i = 1; i <= MESSAGES; i++) {
    await conversation.run(await conversation.queue(`把第${i}章再压一遍`));
  }
  const size = sizeOf(join(workbench.userData, 'codex')) / 1024 ** 2;
  await workbench.stop();
  return [{ name: `一段对话 ${MESSAGES} 条消息之后占的磁盘`, figure: size, goal: 4, unit: 'MB' }];
}
