import { isRecord, parseJson, textOf } from '../../shared/jsonValues';

const NOTICE = `OpenClaw 已调用原生子 Agent，并把当前轮次交给子会话继续处理。

当前返回的是 session 控制状态，还没有最终可见回复；子 Agent 完成后会通过 OpenClaw session 回传结果。`;

function isHandOff(content: string): boolean {
  const text = content.trim();
  if (!text.startsWith('{') || !text.includes('"payloads"') || !text.includes('"yielded"')) {
    return false;
  }
  const reply = parseJson(text);
  if (!isRecord(reply) || !isRecord(reply.meta)) return false;
  const { payloads, meta } = reply;
  return (
    Array.isArray(payloads) &&
    payloads.length === 0 &&
    meta.yielded === true &&
    !textOf(meta.finalAssistantVisibleText) &&
    !textOf(meta.finalAssistantRawText)
  );
}

/** A reply that only hands over to a sub-agent is a control record: the author sees what it means. */
export const normalizeOpenClawYieldedArtifactContent = (content: string): string =>
  isHandOff(content) ? NOTICE : content;
