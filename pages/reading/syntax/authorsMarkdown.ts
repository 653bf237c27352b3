import { bareAddresses } from './bareAddresses';
import { bracketedWords } from './bracketedWords';
import { countedSigns } from './countedSigns';
import { drawnLines } from './drawnLines';
import { fileAddresses } from './fileAddresses';
import { readBy } from './readBy';
import { spokenLines } from './spokenLines';

/** What authors write as words stays words, where Markdown would take it for its own. */
export const authorsMarkdown = readBy(
  bareAddresses,
  bracketedWords,
  drawnLines,
  fileAddresses,
  spokenLines,
  countedSigns,
);
