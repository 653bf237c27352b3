import { isRecord, listOf, textOf } from '../../../shared/jsonValues';
import { type DomainTodo, TODO_PAGES } from '../../../shared/records/archive';

export const MAX_DOMAIN_TODOS = 4;
/** What the agent is asked for; fewer are taken too. */
export const MIN_DOMAIN_TODOS = 3;
export const TODO_SCOPES = ['short', 'long'] as const;

function normalizeTodo(value: unknown): DomainTodo[] {
  const todo = isRecord(value) ? value : {};
  const label = textOf(todo.label);
  if (!label) return [];
  const note = textOf(todo.note);
  const targetPage = TODO_PAGES.find((page) => page === textOf(todo.targetPage));
  const scope = TODO_SCOPES.find((known) => known === todo.scope);
  const prompt = textOf(todo.prompt);
  return [
    {
      label,
      ...(note && { note }),
      ...(targetPage && { targetPage }),
      ...(scope && { scope }),
      ...(prompt && { prompt }),
    },
  ];
}

export function normalizeDomainTodos(value: unknown): DomainTodo[] | undefined {
  const todos = listOf(value).flatMap(normalizeTodo).slice(0, MAX_DOMAIN_TODOS);
  return todos.length > 0 ? todos : undefined;
}
