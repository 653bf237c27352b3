const SHELL = /(?:^|[/\\])(?:(?:ba|z|da)?sh|(?:pwsh|powershell)(?:\.exe)?)$/i;
const OPTION = /^-(?:l?c|NoProfile|Command)$/i;

/** Stands before every command that the agent gives to PowerShell, the second by the relay. */
const ENCODING =
  /^(?:try \{ \[Console\]::OutputEncoding=.*\n)?(?:\s*\$PSDefaultParameterValues\['\*:Encoding'\] *= *['"]utf8['"];?\s*)?/;

/** The words of a command line as a POSIX shell reads them; undefined when a quote stays open. */
function splitShellWords(command: string): string[] | undefined {
  const words: string[] = [];
  let word: string | undefined;
  let quote = '';
  for (let i = 0; i < command.length; i++) {
    const character = command[i] as string;
    if (quote) {
      if (character === quote) quote = '';
      else if (character === '\\' && quote === '"' && /["\\$`]/.test(command[i + 1] ?? '')) {
        word += command[++i] as string;
      } else word += character;
    } else if (character === '"' || character === "'") {
      quote = character;
      word ??= '';
    } else if (character === '\\') {
      word = (word ?? '') + (command[++i] ?? '');
    } else if (/\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else word = (word ?? '') + character;
  }
  if (quote) return undefined;
  return word === undefined ? words : [...words, word];
}

/**
 * The agent wraps what it runs, as `/bin/bash -lc '…'` or `pwsh.exe -NoProfile -Command '…'`. The
 * author should see the command itself.
 */
export function unwrapShellCommand(command: string): string {
  const [shell = '', ...options] = splitShellWords(command) ?? [];
  const inner = options.pop();
  const isWrapped =
    SHELL.test(shell) && options.length > 0 && options.every((option) => OPTION.test(option));
  return (isWrapped && inner ? inner : command).replace(ENCODING, '');
}
