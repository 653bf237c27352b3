import { fileKindLabel, fileKindOf } from '../../../shared/fileKinds';
import { findMentions, type Mention } from '../../../shared/mentions';
import { baseName } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { rowClass } from '../../reading/rowClass';
import { TOKEN_KIND, TOKEN_VALUE } from './composerDom';
import { type ComposerSkill, skillOfDirective, skillTooltip } from './skills';

/** What turns words of a text into tokens. */
export interface TokenSources {
  readonly files: readonly ProjectFileEntry[];
  readonly skills: readonly ComposerSkill[];
  /** Draws the picture of a token. */
  readonly iconOf: (name: string) => Node | undefined;
}

interface TokenLook {
  readonly kind: 'file' | 'library' | 'skill';
  readonly label: string;
  readonly name: string;
  readonly tooltip: string;
  readonly icon: string;
}

function lookOf({ kind, value }: Mention, { files, skills }: TokenSources): TokenLook | undefined {
  if (kind === 'library') {
    if (!value) return undefined;
    return {
      kind,
      label: `《${value}》`,
      name: `引用图书馆资料《${value}》`,
      tooltip: `图书馆：${value}`,
      icon: 'library',
    };
  }
  if (kind === 'directive') {
    const skill = skillOfDirective(skills, value);
    if (!skill) return undefined;
    const { name } = skill;
    const tooltip = skillTooltip(skill);
    return { kind: 'skill', label: name, name: `调用 Skill ${tooltip}`, tooltip, icon: 'skill' };
  }
  const icon = fileKindOf(value, files.find(({ path }) => path === value)?.kind);
  return {
    kind,
    label: baseName(value),
    name: `引用${fileKindLabel(icon)} ${value}`,
    tooltip: value,
    icon,
  };
}

function createToken(text: string, look: TokenLook, { iconOf }: TokenSources): HTMLElement {
  const token = document.createElement('span');
  token.className = look.kind === 'file' ? `token k-${look.icon}` : 'token';
  token.contentEditable = 'false';
  token.title = look.tooltip;
  token.setAttribute('role', 'img');
  token.setAttribute('aria-label', look.name);
  token.setAttribute(TOKEN_KIND, look.kind);
  token.setAttribute(TOKEN_VALUE, text);
  if (look.kind === 'file') token.dataset.fileIconType = look.icon;
  const label = document.createElement('span');
  label.className = 'cut';
  label.textContent = look.label;
  const icon = iconOf(look.icon);
  token.append(...(icon ? [icon] : []), label);
  return token;
}

function nodesOf(text: string, sources: TokenSources, paths: readonly string[]): Node[] {
  const nodes: Node[] = [];
  let end = 0;
  const addText = (until: number) => {
    if (until > end) nodes.push(document.createTextNode(text.slice(end, until)));
  };
  for (const mention of findMentions(text, paths)) {
    const look = lookOf(mention, sources);
    if (!look) continue;
    addText(mention.start);
    nodes.push(createToken(text.slice(mention.start, mention.end), look, sources));
    end = mention.end;
  }
  addText(text.length);
  // Without it an empty last line would not be seen, nor could the caret stand there.
  if (!text || text.endsWith('\n')) nodes.push(document.createElement('br'));
  return nodes;
}

/** With each letter the browser sets the whole block again in which it stands. */
const LINES_IN_BLOCK = 100;

function inBlocks(text: string): readonly string[] {
  const lines = text.split('\n');
  return Array.from({ length: Math.ceil(lines.length / LINES_IN_BLOCK) }, (_, index) =>
    lines.slice(index * LINES_IN_BLOCK, (index + 1) * LINES_IN_BLOCK).join('\n'),
  );
}

function asBlock(nodes: readonly Node[]): Node {
  const block = document.createElement('div');
  block.append(...nodes);
  return block;
}

/** Writes a text into the field, with its files, books and skills as tokens. */
export function renderComposerText(field: Element, text: string, sources: TokenSources): void {
  const paths = text.includes('@') ? sources.files.map(({ path }) => path) : [];
  const blocks = text ? inBlocks(text).map((part) => nodesOf(part, sources, paths)) : [];
  field.classList.toggle('has-long-row', Boolean(rowClass(text)));
  field.replaceChildren(...(blocks.length > 1 ? blocks.map(asBlock) : blocks.flat()));
}
