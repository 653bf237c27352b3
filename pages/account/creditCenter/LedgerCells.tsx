import { useEffect, useId, useRef, useState } from 'react';
import { libraryMentionsToTitles } from '../../../shared/libraryMentions';
import { withoutSkillKeys } from '../../../shared/mentions';
import type { CreditLedgerEntry, CreditRunEntry } from '../../../shared/records/credits';
import { classes } from '../../kit/classes';
import { noteOf, sourceOf } from './ledger';
import styles from './ledger.module.css';

export function LedgerEntryCell({ entry }: { readonly entry: CreditLedgerEntry }) {
  const note = noteOf(entry);
  return (
    <>
      {entry.title}
      {note && <small>{note}</small>}
    </>
  );
}

/** The message that started a run: one line of it, and all of it when asked for. */
function Message({ text }: { readonly text: string }) {
  const id = useId();
  const line = useRef<HTMLSpanElement>(null);
  const [isExpanded, setIsExpanded] = useState(false);
  const [isCut, setIsCut] = useState(false);
  useEffect(() => {
    const element = line.current;
    if (!element || isExpanded) return;
    const watcher = new ResizeObserver(() =>
      setIsCut(element.scrollHeight > element.clientHeight + 1),
    );
    watcher.observe(element);
    return () => watcher.disconnect();
  }, [isExpanded]);
  return (
    <span className={`line ${styles.message}`}>
      <span id={id} ref={line} className={classes(!isExpanded && styles.oneLine)}>
        {text}
      </span>
      {isCut && (
        <button
          type="button"
          className="more"
          aria-label={isExpanded ? '收起消息' : '展开消息'}
          aria-expanded={isExpanded}
          aria-controls={id}
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? '收起' : '展开'}
        </button>
      )}
    </span>
  );
}

export function RunMessageCell({ entry }: { readonly entry: CreditRunEntry }) {
  const source = sourceOf(entry);
  if (!entry.userMessage) {
    const missing = source || (entry.messageSource ? '用户消息' : '历史消息');
    return <span className="faint">{missing}未记录</span>;
  }
  const text = libraryMentionsToTitles(entry.userMessage);
  return (
    <>
      <Message text={withoutSkillKeys(text).trim() || text} />
      {source && <small>{source}</small>}
      {entry.userMessageTruncated && <small>消息较长，仅保存前 4000 个字符</small>}
    </>
  );
}
