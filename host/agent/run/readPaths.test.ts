import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { existingProjectReadPaths, readCommandPaths } from './readPaths';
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

test('only files inside the project count', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'inkloom-read-'));
  await mkdir(join(folder, '正文'));
  await writeFile(join(folder, '正文', 'a.md'), '雾');
  const candidates = ['正文/a.md', join(folder, '正文/a.md'), '正文', 'missing.md', '/etc/hosts'];
  expect(await existingProjectReadPaths(candidates, folder)).toEqual(['正文/a.md']);
  await rm(folder, { recursive: true });
});
