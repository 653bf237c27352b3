import { agentTurn } from './agentTurn';
import { archive } from './archive';
import { bookSetup } from './bookSetup';
import { conversationSearch } from './conversationSearch';
import { conversationSize } from './conversationSize';
import { documents } from './documents';
import { firstCharacter } from './firstCharacter';
import { foreignDocuments } from './foreignDocuments';
import { longConversation } from './longConversation';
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
const measurements: readonly (() => Promise<readonly Figure[]>)[] = [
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
];

const asJson = process.argv.includes('--json');
for (const measure of measurements) {
  for (const { name, figure, goal, unit = '' } of await measure()) {
    const rounded = Math.round(figure * 100) / 100;
    const holds = figure <= goal;
    console.log(
      asJson
        ? JSON.stringify({ name, figure: rounded, goal, holds })
        : `${holds ? '✓' : '✗'} ${`${rounded} ${unit}`.padStart(10)}  目标 ≤ ${`${goal} ${unit}`.padEnd(8)} ${name}`,
    );
  }
}
