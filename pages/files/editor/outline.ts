import { Fragment, type Node } from '@milkdown/kit/prose/model';
import { asOpened, type Edit } from './edits';

interface Item {
  readonly list: Node;
  readonly index: number;
}

/** A paragraph of a list, or what else stands in an item. What stands beside a list is a row as well. */
interface Row {
  readonly block: Node;
  /** The items around it, from the outermost. */
  readonly items: readonly Item[];
  /** Whether the sign of its item stands before it. */
  readonly hasSign: boolean;
}

/** A row in its author's own writing: line breaks, what it begins with, such as `\t- [ ] `, and its words. */
interface Written extends Row {
  readonly breaks: string;
  readonly begin: string;
  readonly words: string;
}

const isList = ({ type }: Node) => type.name.endsWith('_list');

const rowsOf = (blocks: readonly Node[], items: readonly Item[] = []): readonly Row[] =>
  blocks.flatMap((block, i) =>
    isList(block)
      ? block.children.flatMap((item, index) =>
          rowsOf(item.children, [...items, { list: block, index }]),
        )
      : [{ block, items, hasSign: i === 0 && items.length > 0 }],
  );

/** For each row the old one that it comes of: itself, or one that was edited or divided there. */
function originsOf(old: readonly Row[], now: readonly Node[]): readonly (number | undefined)[] {
  const places = new Map(old.map(({ block }, i) => [block, i]));
  const kept = new Set(now);
  const isEdited = (place: number) => old[place] !== undefined && !kept.has(old[place].block);
  let above = -1;
  return now.map((block) => {
    const origin = places.get(block) ?? [above + 1, above].find(isEdited);
    above = origin ?? above;
    return origin;
  });
}

const columnOf = (begin: string) =>
  Array.from(begin).reduce((column, sign) => column + (sign === '\t' ? 4 - (column % 4) : 1), 0);

/** The author's own indent, if it reaches below the words of the item around. */
const indentBelow = (outer: string, own = '') =>
  own + ' '.repeat(Math.max(0, columnOf(outer) - columnOf(own)));

const numberOf = ({ list: { attrs }, index }: Item) => attrs.order + (attrs.counts ? index : 0);

/** An item begins like the one that it was, or like the last beside it; its number counts on. */
function beginItem(item: Item, outer: string, model?: Written): string {
  const { list, index } = item;
  const [, indent, digits = '', sign, blanks] =
    /^([ \t]*)(\d*)([-*+.)])([ \t]*)/.exec(model?.begin ?? '') ?? [];
  const before = model?.items.at(-1);
  const like = before?.list.type === list.type ? before : undefined;
  const isNumbered = list.type.name === 'ordered_list';
  const number = like && numberOf(item) === numberOf(like) ? digits : numberOf(item);
  const ownSign = list.attrs.sign || (like && sign) || (isNumbered ? '.' : '-');
  // Behind the sign of an item without words there may be none.
  const hasWords = list.child(index).firstChild?.childCount !== 0;
  const ownBlanks = hasWords ? blanks || ' ' : (blanks ?? ' ');
  return indentBelow(outer, indent) + (isNumbered ? number : '') + ownSign + ownBlanks;
}

function boxOf({ list, index }: Item, own = ''): string {
  const { checked } = list.child(index).attrs;
  if (typeof checked !== 'boolean') return '';
  return own && own.startsWith('[ ]') !== checked ? own : `[${checked ? 'x' : ' '}] `;
}

/** The rows as they stood before an edit. */
const readRows = (source: string, { from: start, before, rows: places }: Edit) =>
  rowsOf(before).map((row, i): Written => {
    const { from, to } = places[i] ?? { from: 0, to: 0 };
    const gap = source.slice(places[i - 1]?.to ?? start, from);
    const line = gap.lastIndexOf('\n') + 1;
    const [breaks, begin] = [gap.slice(0, line), gap.slice(line)];
    return { ...row, breaks, begin, words: source.slice(from, to) };
  });

/** Lists with some of their rows alone. */
const sampleOf = (blocks: readonly Node[], rows: ReadonlySet<Node>): readonly Node[] =>
  blocks.flatMap((block): readonly Node[] => {
    const isInside = isList(block) || block.type.name === 'list_item';
    if (!isInside) return rows.has(block) ? [block] : [];
    const inner = sampleOf(block.children, rows);
    return inner.length > 0 ? [block.copy(Fragment.from(inner))] : [];
  });

/** Lists after an edit, row by row. Those that were left alone stand letter by letter as they stood. */
export function writeOutline(
  source: string,
  edit: Edit,
  write: (own: string, before: readonly Node[], after: Node) => string,
) {
  const { after } = edit;
  const [stood, rows] = [readRows(source, edit), rowsOf(after)];
  if (stood.length !== edit.rows.length || !after.some(isList)) return undefined;
  const known = asOpened(
    stood.map(({ block }) => block),
    rows.map(({ block }) => block),
  );
  const origins = originsOf(stood, known);

  /** At each depth the item that was written last, or else the first one there was. */
  const last: Written[] = [];
  for (const row of stood) if (row.hasSign) last[row.items.length] ??= row;
  /** What the items around begin with. */
  const outer = [''];
  const sampled = new Set<Node>();

  const written = rows.map((row, n): string => {
    const { block, items, hasSign } = row;
    const depth = items.length;
    const item = items.at(-1);
    const origin = origins[n];
    const was = origin === undefined ? undefined : stood[origin];
    const isKept = was !== undefined && was.block === known[n];
    const own = was?.items.length === depth && was.hasSign === hasSign ? was : undefined;

    let begin = indentBelow(outer[depth] ?? '', own?.begin);
    if (item && hasSign) {
      const sign = beginItem(item, outer[depth - 1] ?? '', own ?? last[depth]);
      outer[depth] = sign;
      begin = sign + boxOf(item, /\[.\][ \t]+$/.exec(was?.begin ?? '')?.[0]);
    }
    const above = rows[n - 1];
    const isBeside = origin === (n === 0 ? 0 : (origins[n - 1] ?? Number.NaN) + 1);
    const isInside = above !== undefined && above.items.length > 0 && depth > 0;
    const wasInside = (stood[(origin ?? 0) - 1]?.items.length ?? 0) > 0 && depth > 0;
    // No item without words stands right below a paragraph.
    const isClose = hasSign && !item?.list.attrs.spread && (item?.index || block.textContent);
    const usual = isInside && isClose ? '\n' : '\n\n';
    const breaks = above ? (isInside === wasInside && own?.breaks) || usual : '';

    let words = was?.words ?? '';
    if (!isKept || begin !== was.begin) {
      const indents = words.match(/(?<=\n)[ \t]*(?=\S)/g) ?? [];
      const [indent = ''] = indents.sort((one, other) => one.length - other.length);
      const plain = words.replaceAll(`\n${indent}`, '\n');
      const inner = begin === was?.begin ? indent : indentBelow(outer[depth] ?? '', own && indent);
      words = isKept ? plain : write(plain, was ? [was.block] : [], block);
      words = words.replace(/\n(?=.)/g, `\n${inner}`);
    }
    if (hasSign) last[depth] = { ...row, breaks, begin, words };

    const withoutNumber = (line: string) => line.replace(/\d+/, '');
    const isSame = withoutNumber(breaks + begin) === withoutNumber(`${was?.breaks}${was?.begin}`);
    if (!isKept || !isBeside || !isSame) {
      for (const near of rows.slice(Math.max(0, n - 1), n + 2)) {
        sampled.add(near.block);
        for (const { list, index } of near.items)
          for (const around of [list.child(0), list.child(index)]) sampled.add(around.child(0));
      }
    }
    return breaks + begin + words;
  });

  // What was written anew, with the rows beside and around it: all others say what they said.
  const sample = written.filter((_, n) => sampled.has(rows[n]?.block as Node)).join('');
  return { text: written.join(''), sample: { text: sample, blocks: sampleOf(after, sampled) } };
}
