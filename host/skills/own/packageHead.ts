import { isAlias, parseDocument, visit } from 'yaml';
import { isRecord, type JsonRecord } from '../../../shared/jsonValues';

const MAX_LENGTH = 32_000;
const MAX_NODES = 2000;
const MAX_DEPTH = 20;

const BLOCK = /^---\n([\s\S]*?)\n---(?:\n|$)/;

export function metadataRecord(value: unknown): JsonRecord {
  if (!isRecord(value)) throw new Error('技能元数据必须是对象。');
  return value;
}

/** A short text can stand for a huge or endless value, or for one too deep to be read. */
function checkComplexity(document: ReturnType<typeof parseDocument>): void {
  let nodes = 0;
  visit(document, (_key, node, ancestors) => {
    nodes += 1;
    if (nodes > MAX_NODES || ancestors.length > MAX_DEPTH || isAlias(node)) {
      throw new RangeError('too complex');
    }
  });
}

function parseChecked(text: string) {
  try {
    const document = parseDocument(text, { version: '1.2', schema: 'core', prettyErrors: false });
    checkComplexity(document);
    return document;
  } catch (cause) {
    throw new Error('YAML 元数据过于复杂或包含别名。', { cause });
  }
}

/** The metadata above a skill's text, and the text itself. */
export function splitPackageHead(text: string): {
  readonly head: JsonRecord;
  readonly body: string;
} {
  if (!text.startsWith('---\n')) return { head: {}, body: text };
  const [whole, block] = BLOCK.exec(text) ?? [];
  if (whole === undefined || block === undefined || block.length > MAX_LENGTH) {
    throw new Error('YAML 元数据未闭合或超过 32,000 字符。');
  }
  const document = parseChecked(block);
  const [fault] = [...document.errors, ...document.warnings];
  if (fault) throw new Error(`YAML 元数据无效：${fault.message}`);
  return { head: metadataRecord(document.toJS()), body: text.slice(whole.length) };
}
