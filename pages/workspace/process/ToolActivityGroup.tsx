import {
  CircleAlert,
  File,
  type LucideIcon,
  PenLine,
  Search,
  SquareTerminal,
  Wrench,
} from 'lucide-react';
import { isFilledText, isRecord, parseJson } from '../../../shared/jsonValues';
import { Icon, Spinner } from '../../kit/Icon';
import { MessageContent } from '../message/MessageContent';
import { Expandable } from './Expandable';
import style from './process.module.css';
import type { ToolActivity } from './stepTexts';

const kindIcons: Readonly<Record<ToolActivity['kind'], LucideIcon>> = {
  command: SquareTerminal,
  search: Search,
  file: File,
  tool: Wrench,
};

const WRITES = /^(?:已|正在)?(?:修改|创建|更新|删除|移动|复制|写)/;

function ActivityStatusIcon({ activity }: { readonly activity: ToolActivity }) {
  const { status, kind, label } = activity;
  if (status === 'running') return <Spinner size={16} label="执行中" />;
  if (status === 'done') return <Icon of={WRITES.test(label) ? PenLine : kindIcons[kind]} />;
  return <Icon of={CircleAlert} label={status === 'failed' ? '失败' : '已中断'} />;
}

/** The verb steps back, what it is about stands out. */
function ActivityLabel({ label, status }: Pick<ToolActivity, 'label' | 'status'>) {
  const [verb, ...target] = label.split(' ');
  return (
    <>
      {verb} {target.length > 0 && <b>{target.join(' ')}</b>}
      {status === 'interrupted' && <span className="faint"> 未确认结果</span>}
    </>
  );
}

function parseFields(text: string) {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value);
  return {
    texts: entries.flatMap(([name, entry]): [string, string][] =>
      isFilledText(entry) ? [[name, entry]] : [],
    ),
    others: entries.filter(([, entry]) => typeof entry !== 'string'),
  };
}

/** JSON over several lines, any other text as it is. */
function prettyJson(text: string): string {
  const value = parseJson(text);
  return value === undefined ? text : JSON.stringify(value, null, 2);
}

const Labelled = ({ label, text }: { readonly label: string; readonly text: string }) => (
  <>
    <h4>{label}</h4>
    <pre>{text}</pre>
  </>
);

function ToolActivityDetail({ input, output }: ToolActivity) {
  const fields = input === undefined ? undefined : parseFields(input);
  return (
    <>
      {fields?.texts.map(([name, text]) => (
        <div key={name}>
          <h4>{name}</h4>
          <MessageContent text={text} className={style.small} />
        </div>
      ))}
      {fields && fields.others.length > 0 && (
        <Labelled
          label="其他参数"
          text={JSON.stringify(Object.fromEntries(fields.others), null, 2)}
        />
      )}
      {input && !fields && <Labelled label="调用参数" text={prettyJson(input)} />}
      {output && <Labelled label="执行结果" text={output} />}
    </>
  );
}

function ActivityRow({ activity }: { readonly activity: ToolActivity }) {
  const label = <ActivityLabel label={activity.label} status={activity.status} />;
  if (!activity.input && !activity.output) return label;
  return (
    <Expandable summary={label}>
      <ToolActivityDetail {...activity} />
    </Expandable>
  );
}

/** Steps that did the same thing, one after the other, are told once. */
const withoutRepeats = (activities: readonly ToolActivity[]) =>
  activities.filter((activity, index) => {
    const before = activities[index - 1];
    return !(
      activity.status === 'done' &&
      before?.status === 'done' &&
      before.label === activity.label
    );
  });

const worstFirst = ['failed', 'interrupted', 'running', 'done'] as const;

const COUNT_LABELS = [
  ['failed', '项失败'],
  ['interrupted', '项未确认结果'],
  ['running', '项执行中'],
] as const;

const LISTED = 3;
/** So few steps are read faster line by line. */
const SHORT_GROUP = 4;

/** Steps with tools that followed each other; many of them are one line that can be unfolded. */
export function ToolActivityGroup({
  activities,
}: {
  readonly activities: readonly ToolActivity[];
}) {
  const shown = withoutRepeats(activities);
  if (shown.length <= SHORT_GROUP) {
    return shown.map((activity) => (
      <li key={activity.id}>
        <ActivityStatusIcon activity={activity} />
        <ActivityRow activity={activity} />
      </li>
    ));
  }
  const of = (status: ToolActivity['status']) =>
    shown.filter((activity) => activity.status === status);
  const leading = worstFirst.map((status) => of(status)[0]).find(Boolean);
  const counts = COUNT_LABELS.flatMap(([status, unit]) => {
    const count = of(status).length;
    return count > 0 ? [`${count} ${unit}`] : [];
  });
  const rest = shown.length - LISTED;
  return (
    <li>
      {leading && <ActivityStatusIcon activity={leading} />}
      <Expandable
        summary={
          <>
            {shown.slice(0, LISTED).map((activity, index) => (
              <span key={activity.id}>
                {index > 0 && ' · '}
                <ActivityLabel {...activity} />
              </span>
            ))}
            {rest > 0 && ` · 另 ${rest} 项操作`}
            {counts.length > 0 && <span className="faint"> {counts.join(' · ')}</span>}
          </>
        }
      >
        <ul className={style.steps} aria-label="操作明细">
          {shown.map((activity) => (
            <li key={activity.id}>
              <ActivityStatusIcon activity={activity} />
              <ActivityRow activity={activity} />
            </li>
          ))}
        </ul>
      </Expandable>
    </li>
  );
}
