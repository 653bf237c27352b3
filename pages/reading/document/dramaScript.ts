import {
  dramaActionLinePattern,
  dramaDialogueLinePattern,
  markdownBlockPattern,
  stripFrontMatter,
} from './documentText';

const SCENE_HEADING = /^\s*(?:#{1,6}\s*)?\d+[-—]\d+/;
/**
 * What is quoted, or the place where a new speaker begins in the middle of a line: behind the end of a
 * sentence or a blank. A colon between digits is a time.
 */
const QUOTE_OR_SPEAKER =
  /“[^”]*”|「[^」]*」|『[^』]*』|"[^"]*"|(?<=[。！？!?…\s])(?=[^\s:：。！？!?…]{1,6}?(?:（[^）]*）|\([^)]*\))?(?:[:：](?!\d)|(?<!\d)[:：]))/gu;

/** Cuts a line before each further speaker. Nobody new speaks in a quotation. */
function speechesIn(line: string): readonly string[] {
  const starts = [...line.matchAll(QUOTE_OR_SPEAKER)].filter(([quote]) => !quote);
  return [0, ...starts.map(({ index }) => index)].map((start, i) =>
    line.slice(start, starts[i]?.index),
  );
}

type Manner = 'action' | 'speech' | 'plain';

const readingForm = (line: string): readonly [Manner, string] => {
  const trimmed = line.trim();
  if (dramaActionLinePattern.test(trimmed)) {
    return ['action', `> ${trimmed.replace(/^[△\s]+/, '')}`];
  }
  if (markdownBlockPattern.test(trimmed) || !dramaDialogueLinePattern.test(trimmed)) {
    return ['plain', line];
  }
  const speeches = speechesIn(trimmed).map((piece) => {
    const [, name, words = ''] = dramaDialogueLinePattern.exec(piece.trim()) ?? [];
    return name ? `**${name}**：${words.trim()}` : piece.trim();
  });
  return ['speech', speeches.join('\n\n')];
};

/** A short-drama script as one reads it: what happens set apart, each speaker on a line of their own. */
export function formatDramaScript(source: string): string {
  const text = stripFrontMatter(source);
  const lines = text.split('\n');
  const actions = lines.filter((line) => dramaActionLinePattern.test(line)).length;
  const hasScenes = lines.some((line) => SCENE_HEADING.test(line));
  if (actions < 3 && !(actions >= 1 && hasScenes)) return text;

  let before: Manner = 'plain';
  return lines
    .map((line, index) => {
      if (line.trim() === '') {
        before = 'plain';
        return line;
      }
      const [manner, form] = readingForm(line);
      // Without an empty line between them, Markdown would take the one for a part of the other.
      const isApart = index > 0 && (manner !== before || manner === 'speech');
      before = manner;
      return isApart && lines[index - 1]?.trim() ? `\n${form}` : form;
    })
    .join('\n');
}
