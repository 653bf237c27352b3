import { stripFrontMatter } from '../../../lib/frontMatter';
import { simplified } from '../../../shared/simplified';
import { dramaDialogueLinePattern, markdownBlockPattern, NOTE } from './documentText';

/** A diary begins with a date. */
const SCENE_HEADING = /^\s*(?:#{1,6}\s*)?(?!\d{4}-\d)\d+[-—]\d+/;
/** "1-1 日 内 会议室" is one without any mark, "2-3 天内" is none. */
const PLAIN_SCENE_HEADING =
  /^\d+[-—]\d+(?=[\s/／、，,·.])(?:.*[\s/／、，,·.])(?:[日夜][内外]?|[内外][日夜]?)(?=$|[\s/／、，,·.])/;

const ACTION = /^\s*△/;
/** Novels have ▲ too, before what somebody has gained. */
const ACTION_BESIDE_SCENES = /^\s*[△▲]/;
const QUOTE = '“[^”]{0,999}”|「[^」]{0,999}」|『[^』]{0,999}』|"[^"]{0,999}"';
/**
 * The place where a new speaker begins in the middle of a line: behind the end of a sentence or a blank. A
 * colon between digits is a time.
 */
const SPEAKER = `(?<=[。！？!?…\\s])(?=(?:${NOTE}|[^\\s:：。！？!?…（(【[]){1,6}?(?:[:：](?!\\d)|(?<!\\d)[:：]))`;
const QUOTE_SPEAKER_OR_NOTE = new RegExp(`${QUOTE}|${SPEAKER}|${NOTE}`, 'gu');

/** Cuts a line before each further speaker. Nobody new speaks in a quotation or a note. */
function speechesIn(line: string): readonly string[] {
  const starts = [...line.matchAll(QUOTE_SPEAKER_OR_NOTE)].filter(([told]) => !told);
  return [0, ...starts.map(({ index }) => index)].map((start, i) =>
    line.slice(start, starts[i]?.index),
  );
}

/** "沈知意 OS：" and "沈知意 （冷笑）：" name one speaker. */
const GAP_IN_NAME = new RegExp(`\\s(?=(?:${NOTE}|[A-Za-z\\s]){0,9}[:：])`, 'g');

type Manner = 'action' | 'speech' | 'plain';

const readingForm = (line: string, action: RegExp): readonly [Manner, string] => {
  const trimmed = line.trim();
  // The page hides the sign, and whoever copies the script gets it back.
  if (action.test(trimmed)) return ['action', `> ${trimmed}`];
  if (PLAIN_SCENE_HEADING.test(simplified(trimmed))) return ['plain', `### ${trimmed}`];
  const speech = trimmed.replace(GAP_IN_NAME, '');
  if (markdownBlockPattern.test(trimmed) || !dramaDialogueLinePattern.test(speech)) {
    return ['plain', line];
  }
  const speeches = speechesIn(speech).map((piece) => {
    const [, name, words = ''] = dramaDialogueLinePattern.exec(piece.trim()) ?? [];
    return name ? `**${name}**：${words.trim()}` : piece.trim();
  });
  return ['speech', speeches.join('\n\n')];
};

/** A short-drama script as one reads it: what happens set apart, each speaker on a line of their own. */
export function formatDramaScript(source: string): string {
  const text = stripFrontMatter(source);
  const lines = text.split('\n');
  const hasScenes = lines.some((line) => SCENE_HEADING.test(line));
  const action = hasScenes ? ACTION_BESIDE_SCENES : ACTION;
  const actions = lines.filter((line) => action.test(line)).length;
  if (actions < 3 && !(actions >= 1 && hasScenes)) return text;

  let before: Manner = 'plain';
  return lines
    .map((line, index) => {
      if (line.trim() === '') {
        before = 'plain';
        return line;
      }
      const [manner, form] = readingForm(line, action);
      // Without an empty line between them, Markdown would take the one for a part of the other.
      const isApart = index > 0 && (manner !== before || manner === 'speech');
      before = manner;
      return isApart && lines[index - 1]?.trim() ? `\n${form}` : form;
    })
    .join('\n');
}
