import { cutItem, summarizePaths } from './summaries';

/** A command in the words of the thread. */
export interface ShellAction {
  readonly verb: string;
  readonly target: string;
  readonly kind: 'file' | 'search';
}

const LOGIN_SHELL = /^(?:\/bin\/)?(?:bash|zsh|sh) -lc '([^'"]*)'$/;
/** Quotes, pipes and the like can mean anything, so such commands are not read. */
const PLAIN_WORD = /^[\p{L}\p{N}_./:@+-]+$/u;

const FILE_VERBS: Readonly<Record<string, string>> = {
  cat: '读取',
  head: '读取',
  tail: '读取',
  wc: '读取',
  mkdir: '创建目录',
  touch: '更新文件',
  rm: '删除',
  ls: '列出目录',
};
const TRANSFER_VERBS: Readonly<Record<string, string>> = { cp: '复制', mv: '移动' };

function transfer(verb: string, paths: readonly string[]): ShellAction | undefined {
  const target = paths.at(-1);
  if (target === undefined || paths.length < 2) return undefined;
  return {
    verb,
    target: `${summarizePaths(paths.slice(0, -1))} 到 ${summarizePaths([target])}`,
    kind: 'file',
  };
}

function search([pattern = '', ...paths]: readonly string[]): ShellAction {
  const place = paths.length > 0 ? `${summarizePaths(paths)} 中的` : '';
  return { verb: '搜索', target: `${place}「${cutItem(pattern)}」`, kind: 'search' };
}

/** What a simple command does; nothing for all others. */
export function classifyShellCommand(command: string): ShellAction | undefined {
  const text = command.trim().replace(LOGIN_SHELL, '$1').trim();
  const words = text.split(/[ \t]+/);
  if (/[\r\n]/.test(text) || !words.every((word) => PLAIN_WORD.test(word))) return undefined;
  const [program = '', ...rest] = words;
  if (program === 'rg' && rest[0] === '--files') {
    const paths = rest.slice(1);
    if (paths.some((path) => path.startsWith('-'))) return undefined;
    return { verb: '查找文件', target: summarizePaths(paths), kind: 'search' };
  }
  const skipsCount =
    (program === 'head' || program === 'tail') && rest[0] === '-n' && /^\d+$/.test(rest[1] ?? '');
  const args = skipsCount ? rest.slice(2) : rest;
  if (args.length === 0 || args.some((arg) => arg.startsWith('-'))) return undefined;
  if (program === 'rg' || program === 'grep') return search(args);
  const transferVerb = TRANSFER_VERBS[program];
  if (transferVerb) return transfer(transferVerb, args);
  const verb = FILE_VERBS[program];
  return verb ? { verb, target: summarizePaths(args), kind: 'file' } : undefined;
}
