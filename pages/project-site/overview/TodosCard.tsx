import { Button } from '../../kit/Button';
import { OverflowNote, Section, SectionNone } from '../../kit/Section';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import { groupTodos, type TodoItem } from './overviewRules';

function Todos({ title, items }: { readonly title: string; readonly items: readonly TodoItem[] }) {
  if (items.length === 0) return null;
  return (
    <>
      <h3 className="todo-group">{title}</h3>
      <ul>
        {items.map(({ key, label, note, prompt }) => (
          <li key={key} className="todo">
            <i className="dot" />
            <span className="grow" title={note}>
              {label}
            </span>
            <Button
              tone="quiet"
              title={`把这句话带进对话输入框：${prompt}`}
              onClick={() => sendPromptToComposer(prompt)}
            >
              执行
            </Button>
          </li>
        ))}
      </ul>
    </>
  );
}

/** What could come next, ready to be put to the agent. */
export function TodosCard({ title, limit }: { readonly title: string; readonly limit?: number }) {
  const todos = useProjectSiteStore(({ domain }) => domain?.todos);
  const { short, long, hidden } = groupTodos(todos ?? [], limit);
  return (
    <Section title={title}>
      {short.length + long.length === 0 && <SectionNone>还没有下一步建议</SectionNone>}
      <Todos title="本轮建议 · 上一轮对话" items={short} />
      <Todos title="项目长期 · 整体进度" items={long} />
      <OverflowNote hidden={hidden} />
    </Section>
  );
}
