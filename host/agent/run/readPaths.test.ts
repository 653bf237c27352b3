import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { existingProjectReadPaths, onlyReads, reachOf, readCommandPaths } from './readPaths';
import { unwrapShellCommand } from './shellCommand';

test.each([
  ["/bin/bash -lc 'cat 第1章.md'", 'cat 第1章.md'],
  [`/bin/zsh -c "echo \\"a\\" && cat 'b c.md'"`, `echo "a" && cat 'b c.md'`],
  [`bash -lc 'it'"'"'s'`, "it's"],
  ['/bin/bash -lc ls', 'ls'],
  [
    `'C:\\Program Files\\PowerShell\\7\\pwsh.exe' -NoProfile -Command 'try { [Console]::OutputEncoding=[System.Text.Encoding]::UTF8 } catch {}\nGet-Content a.md'`,
    'Get-Content a.md',
  ],
  [
    `powershell.exe -Command "try { [Console]::OutputEncoding=[System.Text.Encoding]::UTF8 } catch {}\n\\$PSDefaultParameterValues['*:Encoding']='utf8'; Get-Content '第1章.md'"`,
    "Get-Content '第1章.md'",
  ],
  ['cat a.md', 'cat a.md'],
  ["bash -lc 'open", "bash -lc 'open"],
])('the agent ran %s', (wrapped, expected) => {
  expect(unwrapShellCommand(wrapped)).toBe(expected);
});

test.each([
  ["/bin/bash -lc 'cat 第1章.md | rg 雾 b.md'", ['第1章.md', 'b.md']],
  ['head -n 20 a.md; tail 5 a.md', ['a.md']],
  ['Select-String 雾 a.md', []],
  ['select-string -Path a.md 雾', ['a.md']],
  ['Get-Content -LiteralPath "我的 书\\a.md"', ['我的 书\\a.md']],
  ['findstr /i 雾 a.md', ['a.md']],
  ['cat *.md $HOME/x https://a.cn/b <in', []],
  ['ls && cp a.md b.md', []],
  ["cat > 第1章.md <<'X'", []],
  ['cat a.md 2> c.txt >> b.md', ['a.md']],
  ['rg ">" a.md', ['a.md']],
  ["sed -n '1,200p' 第1章.md", ['第1章.md']],
  ["sed -i 's/周砚/周雁/g' 第1章.md", []],
])('%s reads', (command, expected) => {
  expect(readCommandPaths(command)).toEqual(expected);
});

test.each([
  ["cat '第1章.md'; echo ----; tail -n 5 第2章.md", true],
  ["rg -n '老魏|沈渡' 正文 2>/dev/null | head -20", true],
  [`grep -rn "盐引 > 铜符" 正文 && ls -la`, true],
  ["sed -n '1,40p' 第1章.md | wc -m", true],
  ["find . -name '*.md'", true],
  ["$PSDefaultParameterValues['*:Encoding']='utf8'; Get-Content '正文\\第1章.md'", true],
  ['cat a.md > b.md', false],
  ['cat a.md | tee b.md', false],
  ["sed -n 'w b.md' a.md", false],
  ["sed -i 's/老魏/魏三/' a.md", false],
  ['echo $(rm a.md)', false],
  ['echo "$(rm a.md)" "`rm b.md`"', false],
  [`echo \\' > a.md \\'`, false],
  ['ls & python3 write.py', false],
  ['ls\npython3 write.py', false],
  ["find . -name '*.tmp' -delete", false],
  ['rg --pre ./write.sh 雾', false],
  ['ls | % { Remove-Item $_ }', false],
  ['python3 count.py', false],
  ['', false],
  ['cat', true],
  ['cat <(rm a.md)', false],
  [`rg ${'雾 '.repeat(5000)}>`, false],
])('%s only reads: %s', (command, expected) => {
  expect(onlyReads(command)).toBe(expected);
});

test('ten thousand blank lines hold nobody up', () => {
  expect(onlyReads(`cat a.md${'\n'.repeat(10_000)}x`)).toBe(false);
});

const patch = (...heads: string[]) => ({
  name: 'apply_patch',
  input: `*** Begin Patch\n${heads.map((head) => `*** ${head}\n+*** Add File: x\n`).join('')}*** End Patch`,
});
const run = (cmd: string) => ({ name: 'exec_command', arguments: JSON.stringify({ cmd }) });

test.each([
  [[patch('Update File: 正文/A.md', 'Move to: ./b.md')], ['正文/a.md', 'b.md']],
  [[patch('Add File: /书/新.md'), run('cat a.md')], ['新.md']],
  [[run('ls'), { name: 'ask', namespace: 'mcp', arguments: '{}' }], []],
  [[{ name: 'update_plan', arguments: '{"plan":[]}' }], []],
  [[patch('Delete File: a.md'), run('rm b.md')], undefined],
  // The same folder by its other name.
  [[patch('Update File: /链接/a.md')], undefined],
  [[{ name: 'apply_patch', arguments: '{}' }], undefined],
])('%j can write to %j', (calls, paths) => {
  expect(reachOf(calls, '/书')).toEqual(paths && new Set(paths));
});

test('only files inside the project count', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'inkloom-read-'));
  await mkdir(join(folder, '正文'));
  await writeFile(join(folder, '正文', 'a.md'), '雾');
  const candidates = ['正文/a.md', join(folder, '正文/a.md'), '正文', 'missing.md', '/etc/hosts'];
  expect(await existingProjectReadPaths(candidates, folder)).toEqual(['正文/a.md']);
  await rm(folder, { recursive: true });
});
