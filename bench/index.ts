import { fileURLToPath } from 'node:url';
import { run } from '../scripts/run.mjs';
import { agentTurn } from './agentTurn';
import { archive } from './archive';
import { bookSetup } from './bookSetup';
import { conversationSearch } from './conversationSearch';
import { conversationSize } from './conversationSize';
import { documents } from './documents';
import { firstCharacter } from './firstCharacter';
import { foreignDocuments } from './foreignDocuments';
import { longConversation } from './longConversation';
import { longParagraph } from './longParagraph';
import { manuscript } from './manuscript';
import { manuscriptPage } from './manuscriptPage';
import { packagedStart } from './packagedStart';
import { recount } from './recount';
import { relationGraph } from './relationGraph';
import { resting } from './resting';
import { richTyping } from './richTyping';
import { snapshot } from './snapshot';
import { splitBook } from './splitBook';
import { startup } from './startup';
import { thousandMessages } from './thousandMessages';
import { turning } from './turning';
import { typing } from './typing';

/** One measured figure: a ratio where there is something to compare with, else in a unit of its own. */
export interface Figure {
  readonly name: string;
  readonly figure: number;
  readonly goal: number;
  readonly unit?: 'ms' | 'MB' | '%';
}

/** Each measurement stands in a file of its own and answers its figures. */
const measurements: Readonly<Record<string, () => Promise<readonly Figure[]>>> = {
  startup,
  packagedStart,
  turning,
  firstCharacter,
  agentTurn,
  longConversation,
  thousandMessages,
  conversationSearch,
  conversationSize,
  typing,
  richTyping,
  longParagraph,
  bookSetup,
  resting,
  manuscript,
  manuscriptPage,
  relationGraph,
  snapshot,
  documents,
  recount,
  archive,
  splitBook,
  foreignDocuments,
};

const args = process.argv.slice(2);
const options = args.filter((arg) => arg.startsWith('--'));
const chosen = args.filter((arg) => !arg.startsWith('--'));

async function measure(name: string): Promise<void> {
  const figures = await measurements[name]?.();
  if (!figures) throw new Error(`没有名为 ${name} 的测量`);
  for (const { name: title, figure, goal, unit = '' } of figures) {
    const rounded = Math.round(figure * 100) / 100;
    const holds = figure <= goal;
    // The others are still measured.
    if (!holds) process.exitCode = 1;
    console.log(
      options.includes('--json')
        ? JSON.stringify({ name: title, figure: rounded, goal, holds })
        : `${holds ? '✓' : '✗'} ${`${rounded} ${unit}`.padStart(10)}  目标 ≤ ${`${goal} ${unit}`.padEnd(8)} ${title}`,
    );
  }
}

const [only, ...others] = chosen;
if (only && others.length === 0) await measure(only);
else {
  // Each in a process of its own, as the host has one: what others have left in memory costs time.
  const missed: string[] = [];
  for (const name of only ? chosen : Object.keys(measurements)) {
    const measuring = run(process.execPath, [fileURLToPath(import.meta.url), name, ...options]);
    await measuring.catch(() => missed.push(name));
  }
  if (missed.length > 0) {
    console.error(`没有达到目标，或没有测完：${missed.join('、')}`);
    process.exitCode = 1;
  }
}
