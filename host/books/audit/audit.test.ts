import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Converter } from 'opencc-js';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AuditCheckKey } from '../../../shared/records/deconstructionAudit';
import { anchorsIn } from './anchorRange';
import { auditVersionDir } from './auditVersionDir';
import { participantsIn } from './castCoverage';

const TEMPLATES = 'skills/book-decon-dimension/templates';
const ROSTER = '角色与势力库/各卷出场角色对账表.md';
const DEGRADED = '力量与战斗/金手指.md';
const GAP_ROW = `| \`${DEGRADED}\`（机制） | degraded | 书里没有 |`;

let folder: string;
const write = async (path: string, content: string | object) => {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  await writeFile(join(folder, path), text);
};
const change = async (path: string, edit: (text: string) => string) =>
  write(path, edit(await readFile(join(folder, path), 'utf8')));

/** Writes the results as the templates want them, from the templates themselves. */
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'V1-ch001-030-'));
  const files: string[] = [];
  for (const name of await readdir(TEMPLATES)) {
    const template = await readFile(join(TEMPLATES, name), 'utf8');
    const target = /`\{版本目录\}\/(.+)`/.exec(template)?.[1] ?? '';
    const path = target.replace('{卷N}-{卷名}', '第1卷-雾');
    if (path === DEGRADED) continue;
    files.push(path);
    const body = /```markdown\n([\s\S]*?)```/.exec(template)?.[1] ?? '';
    const filled = body
      .replace(/^.*\{文件路径\}.*$/m, GAP_ROW)
      .replace(/\{[^{}]*\}/g, '雾（ch012）');
    await write(path, path === ROSTER ? `${filled}\n闻苇、守灯人` : filled);
  }
  await write('_temp/batches/B1.批次完成标志.json', {
    batchId: 'B1',
    status: 'passed',
    chaptersCovered: [1, 30],
  });
  await write(
    '_temp/batches/B1.md',
    '| 章号 | 参与角色 |\n|---|---|\n| ch001 | 闻苇（少年）、守灯人、众人 |',
  );
  await write('_meta/templates.json', {
    schemaVersion: 1,
    skillVersion: '1.0.0',
    generatedAt: '2026-01-01',
    templates: [
      ...files.map((targetFile) => ({ targetFile, status: 'filled' })),
      { targetFile: DEGRADED, status: 'degraded' },
      // Agents also name what is no document.
      { targetFile: '立项/', status: 'filled' },
      { targetFile: '_meta/templates.json' },
    ],
    gaps: [{ targetFile: DEGRADED, kind: 'degraded', section: '机制' }],
  });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test.each([
  ['simplified', String],
  ['traditional', Converter({ from: 'cn', to: 'tw' })],
])('results in %s characters that follow the templates have no flaw', async (_, convert) => {
  for (const path of await readdir(folder, { recursive: true })) {
    if (path.endsWith('.md')) await change(path, convert);
  }
  await change('_meta/templates.json', (text) =>
    text.replace(/"gaps":.*/, (gaps) => convert(gaps)),
  );
  const report = await auditVersionDir(folder, TEMPLATES);
  expect(report.checks.flatMap(({ findings }) => findings)).toEqual([]);
  expect(report).toMatchObject({ status: 'pass', completion: 1, errorCount: 0, warnCount: 0 });
  expect(report.checks.every(({ inspected }) => inspected > 0)).toBe(true);
});

test('nothing is wrong where nothing was left open', async () => {
  await write(DEGRADED, '## 机制\n## 边界\n## 升级\n## 读者的乐趣');
  for (const path of ['索引.md', 'CHANGELOG.md']) {
    await change(path, (text) => text.replace(GAP_ROW, '| 无 | | |'));
  }
  await change('_meta/templates.json', (text) =>
    text.replace('"degraded"', '"filled"').replace(/"gaps":\[.*\]/, '"gaps":[]'),
  );
  expect(await auditVersionDir(folder, TEMPLATES)).toMatchObject({ errorCount: 0, warnCount: 0 });
});

const flaws: readonly (readonly [AuditCheckKey, string, () => Promise<unknown>])[] = [
  [
    'structure',
    '缺少「行事准则」部分',
    () => change('角色与势力库/主角卡.md', (text) => text.replace('行事准则', '别的')),
  ],
  [
    'structure',
    '多出模板里没有的部分：「天气」',
    () => change('爽点.md', (text) => `${text}\n## 五、天气\n`),
  ],
  [
    'anchorRange',
    '章号超出本次范围（ch1–ch30）：ch031、ch060',
    () => change('爽点.md', (text) => `${text}\nCH0031–060`),
  ],
  [
    'castCoverage',
    '这些角色没写进对账表：闻苇',
    () => change(ROSTER, (text) => text.replace('闻苇', '')),
  ],
  ['castCoverage', '缺少《各卷出场角色对账表》', () => rm(join(folder, ROSTER))],
  [
    'degradationList',
    `没写进清单的未完成项：${DEGRADED}`,
    () => change('索引.md', (text) => text.replace(GAP_ROW, '')),
  ],
  [
    'degradationList',
    '清单里没有这一项：爽点.md',
    () =>
      change('CHANGELOG.md', (text) =>
        text.replace(GAP_ROW, `${GAP_ROW}\n| 爽点.md | pending | |`),
      ),
  ],
  [
    'degradationList',
    '用了概述写法「力量与战斗/*」，没有逐条列出',
    () => change('CHANGELOG.md', (text) => text.replace(DEGRADED, '力量与战斗/*')),
  ],
  ['manifest', '这个文件没有产出', () => rm(join(folder, '爽点.md'))],
  ['manifest', '标了「未完成」，其实已经产出', () => write(DEGRADED, '')],
  ['manifest', '这个文件没有登记进产物清单', () => write('笔记.md', '')],
  [
    'manifest',
    '产物清单缺少必要信息：skillVersion',
    () => change('_meta/templates.json', (text) => text.replace('skillVersion', 'x')),
  ],
  ['manifest', '缺少产物清单文件', () => rm(join(folder, '_meta'), { recursive: true })],
];

test.each(flaws)('%s: %s', async (key, message, spoil) => {
  await spoil();
  const { checks, errorCount, warnCount, completion } = await auditVersionDir(folder, TEMPLATES);
  const check = checks.find((one) => one.key === key);
  expect(check?.findings.map((finding) => finding.message)).toEqual(
    expect.arrayContaining([expect.stringContaining(message)]),
  );
  expect(check?.status).not.toBe('pass');
  expect(errorCount + warnCount).toBeGreaterThan(0);
  expect(completion).toBeLessThan(1);
});

test('a long list of flaws is cut, and an empty folder fails', async () => {
  for (let i = 0; i < 20; i++) await write(`多/${i}.md`, 'ch999');
  const report = await auditVersionDir(folder, TEMPLATES);
  expect(report.checks.map(({ findings }) => findings.length)).toEqual([0, 12, 0, 0, 12]);
  expect(report).toMatchObject({ errorCount: 12, warnCount: 12 });
  await rm(folder, { recursive: true });
  await mkdir(folder);
  expect((await auditVersionDir(folder, TEMPLATES)).status).toBe('fail');
});

test.each([
  ['ch001–030', [1, 30]],
  ['见CH12、ch 5', [12]],
  ['ch00123 ~ 0456，arch12，ch12a，ch12345', [123, 456]],
])('%s names the chapters %j', (text, chapters) => {
  expect(anchorsIn(text)).toEqual(chapters);
});

test('participants are names, not crowds', () => {
  const table = [
    '| 合计 | |',
    '| 章 | **参与角色** |',
    '|---|:--|',
    '| 1 | **闻苇**（主角）/ A组；长老们，诸位、他 |',
    '',
    '| 别的 | 表 |',
  ];
  expect(participantsIn(table.join('\n'))).toEqual(['闻苇', 'A组']);
});
