import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';

/** One tool of a request, as the agent program gives it, and the name under which a model knows it. */
export type ToolDefinition = JsonRecord & {
  readonly namespace?: string;
  readonly wireName: string;
};

export const wireNameOf = (tool: JsonRecord, namespace = tool.namespace): string =>
  namespace ? `${namespace}__${tool.name}` : `${tool.name}`;

const flatten = (tools: unknown, namespace?: string): ToolDefinition[] =>
  listOf(tools)
    .filter(isRecord)
    .flatMap((tool) =>
      tool.type === 'namespace'
        ? flatten(tool.tools, `${tool.name}`)
        : [{ ...tool, ...(namespace && { namespace }), wireName: wireNameOf(tool, namespace) }],
    );

/** Every tool of a request once: of two with the same wire name, the later one. */
export function toolDefinitions(request: JsonRecord): ToolDefinition[] {
  const added = listOf(request.input)
    .filter(isRecord)
    .filter((item) => item.type === 'additional_tools')
    .flatMap((item) => flatten(item.tools));
  const byName = new Map(
    [...flatten(request.tools), ...added].map((tool) => [tool.wireName, tool]),
  );
  return [...byName.values()];
}
