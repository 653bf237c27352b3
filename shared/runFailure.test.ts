import { describe, expect, test } from 'vitest';
import type { RunEvent } from './records/runEvent';
import {
  compactFailureText,
  describeRunFailure,
  formatFailureContent,
  meaningfulFailureText,
} from './runFailure';

const at = '2026-01-01T00:00:00.000Z';
const errorEvent = (message: string): RunEvent => ({ type: 'error', at, message });

describe('what ended a run', () => {
  test.each([
    [
      'stream disconnected before completion: network error',
      'MODEL_STREAM_INTERRUPTED',
      /^模型响应中途断开.*「继续」/,
    ],
    ['stream disconnected before completion: 算力不足', 'run_failed', /^算力不足$/],
    ['stream disconnected before completion: Too long', 'run_failed', /^Too long$/],
    ['stream disconnected before completion: aborted', 'MODEL_STREAM_INTERRUPTED', /^模型响应/],
    [
      'stream disconnected before completion: 模型流未完整结束或缺少用量',
      'MODEL_STREAM_INTERRUPTED',
      /^模型响应中途断开/,
    ],
    [
      'unexpected status 401 Unauthorized: {"error":{"message":"任务授权已失效"}}, url: http://x',
      'authentication_failed',
      /^任务授权已失效$/,
    ],
    [
      'unexpected status 402 Payment Required: 算力不足, url: http://127.0.0.1:1/v1/responses',
      'run_failed',
      /^算力不足$/,
    ],
    [
      'unexpected status 502 Bad Gateway: ai_forward_failed, url: http://127.0.0.1:1/v1/responses',
      'MODEL_STREAM_INTERRUPTED',
      /^无法连接 AI 服务/,
    ],
    [
      'unexpected status 502 Bad Gateway: ai_forward_failed: no connection, url: http://127.0.0.1',
      'network_failed',
      /^无法连接 AI 服务/,
    ],
    [
      'stream disconnected before completion: 语言模型（api.cn）没有回答就断开了连接，请再试一次。',
      'MODEL_STREAM_INTERRUPTED',
      /^模型响应中途断开/,
    ],
    ['exceeded retry limit, last status: 429 Too Many Requests', 'rate_limited', /^请求过于频繁/],
    ['语言模型返回错误（429）：Rate limit reached', 'rate_limited', /^请求过于频繁/],
    ['语言模型返回错误（429）：You exceeded your current quota', 'rate_limited', /^语言模型的余额/],
    ['语言模型返回错误（402）：Insufficient Balance', 'run_failed', /^语言模型的余额/],
    ['语言模型返回错误（429）：您的账户已欠费，请充值后重试。', 'rate_limited', /您的账户已欠费/],
    ['语言模型返回错误（401）：Invalid key', 'authentication_failed', /^语言模型不接受/],
    ['语言模型返回错误（401）：该令牌额度已用尽', 'authentication_failed', /该令牌额度已用尽/],
    [
      'We’re currently experiencing high demand, which may cause temporary errors.',
      'run_failed',
      /^AI 服务暂时繁忙/,
    ],
    [
      'unexpected status 522 <unknown status code>: error code: 522, url: http://127.0.0.1',
      'run_failed',
      /^AI 服务暂时繁忙/,
    ],
    ['spawn /opt/Inkloom/codex ENOENT', 'run_failed', /^写作程序无法启动/],
    ['spawn C:\\Program Files\\codex.exe EPERM', 'run_failed', /^写作程序无法启动/],
    ['Codex exited with SIGKILL: Reading prompt', 'run_failed', /^写作程序意外中止/],
    ['Codex exited with 3221225477: Reading prompt', 'run_failed', /^写作程序意外中止/],
    ['Codex exited with 1: Reading prompt from stdin...\n', 'run_failed', /^写作程序意外中止/],
    ["Codex exited with 101: thread 'main' panicked", 'run_failed', /^写作程序意外中止/],
    ['request timed out', 'runtime_timeout', /^request timed out$/],
    ['HTTP 401', 'authentication_failed', /401/],
    ['invalid API key', 'authentication_failed', /key/],
    ['fetch failed', 'network_failed', /fetch/],
    ['HTTP 429', 'rate_limited', /429/],
    ['unknown model: x', 'not_found', /model/],
    ['compaction of the thread timed out', 'runtime_timeout', /^当前对话历史压缩超时。$/],
    ['最多上传 20 张图片', 'run_failed', /^本对话累积的图片/],
    [
      'unexpected status 413 Payload Too Large: request_too_large, url: http://127.0.0.1/v1/responses',
      'run_failed',
      /^这一轮读到的图片或文字太多/,
    ],
    [
      'turn/start failed: Input exceeds the maximum length of 1048576 characters. {"input_error_code":"input_too_large"}',
      'run_failed',
      /^要读的文字超过了/,
    ],
    [
      "语言模型返回错误（400）：This model's maximum context length is 131072 tokens.",
      'run_failed',
      /^要读的文字超过了/,
    ],
    [
      '语言模型返回错误（400）：Range of input length should be [1, 129024]',
      'run_failed',
      /^要读的文字超过了/,
    ],
    ['ENOSPC: no space left on device', 'run_failed', /^磁盘空间不足/],
    ['', 'run_failed', /^对话执行失败，运行环境没有返回具体原因。$/],
  ])('%j', (message, errorCode, reason) => {
    expect(describeRunFailure({ error: new Error(message) })).toMatchObject({
      errorCode,
      stage: 'unknown',
      reason: expect.stringMatching(reason),
    });
  });

  test('an error event makes it a failure of the agent, a failed call is none of a tool', () => {
    const items = [{ id: '1', kind: 'tool-call', status: 'error', toolName: 'exec' }] as const;
    const events: RunEvent[] = [{ type: 'model-trace', at, items }, errorEvent('坏了')];
    expect(describeRunFailure({ events })).toEqual({
      errorCode: 'runtime_failed',
      stage: 'runtime',
      reason: '坏了',
    });
  });

  test('a failed tool result decides', () => {
    const items = [
      { id: '1', kind: 'tool-result', status: 'error', toolName: 'x'.repeat(121), output: '超时' },
    ] as const;
    const events: RunEvent[] = [{ type: 'model-trace', at, items }, errorEvent('later')];
    expect(describeRunFailure({ error: 'other', events })).toEqual({
      errorCode: 'tool_call_timeout',
      stage: 'tool_call',
      reason: '超时',
      toolName: `${'x'.repeat(119)}…`,
    });
  });

  test('the slowest stages of a start-up trace are named', () => {
    const trace =
      '[trace:embedded-run] totalMs=5300 stages=hooks:400ms,auth:1200ms@3ms,workspace:3200ms';
    expect(describeRunFailure({ error: `failed\n${trace}` }).traceSummary).toBe(
      '运行启动共 5.3 秒；主要耗时在 工作区（3.2s）、账号鉴权（1.2s）',
    );
  });
});

describe('what others may read of a failure', () => {
  test.each([
    ["Error: Error invoking remote method 'runs:start': Error: 请先登录账号", '请先登录账号'],
    ['{"error":{"message":"算力不足"}}', '算力不足'],
    ['{"a":{"b":{"c":{"d":{"e":"deep"}}}}}', '{"a":{"b":{"c":{"d":{"e":"deep"}}}}}'],
    ['Authorization: Bearer abc.def, retry', 'Authorization: [redacted] [redacted], retry'],
    ['{api_key: 1, "password":"p4ss", x', '{api_key: [redacted], "password":[redacted], x'],
    ['no file /tmp/a b/c.md', 'no file [local path]'],
    ['no file D:\\书\\第一章.md here\nnext', 'no file [local path] next'],
    ['\u001b[31mred\u001b[0m', 'red'],
  ])('%j', (text, expected) => {
    expect(meaningfulFailureText(text)).toBe(expected);
  });

  test('it has a bounded length', () => {
    expect(compactFailureText('字'.repeat(801))).toBe(`${'字'.repeat(799)}…`);
  });

  test('paths below known folders go whole, whatever their letters', () => {
    const error = "ENOENT: open '/Users/张三/我的 小说/第一章.md', then /Users/张三/x y";
    const localRoots = ['/Users/张三', '/Users/张三/我的 小说'];
    expect(describeRunFailure({ error, localRoots }).reason).toBe(
      "ENOENT: open '[local path]', then [local path] y",
    );
  });
});

test('the failed reply names at most eight files', () => {
  const writtenFiles = [1, 2, 3, 4, 5, 6, 7, 8, 9, 1].map((n) => `${n}.md`);
  expect(formatFailureContent({ failureReason: '坏了', writtenFiles })).toBe(
    '# 对话执行失败\n失败原因：坏了\n本轮已写入：1.md、2.md、3.md、4.md、5.md、6.md、7.md、8.md 等 9 个文件',
  );
});
