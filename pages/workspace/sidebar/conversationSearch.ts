import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';

export interface SearchEntry<P extends ProjectRecord = ProjectRecord> {
  readonly project: P;
  readonly conversation: ConversationRecord;
}

export interface SearchSections<P extends ProjectRecord = ProjectRecord> {
  readonly pinned: readonly SearchEntry<P>[];
  readonly recent: readonly SearchEntry<P>[];
}

const latestFirst = (timeOf: (entry: SearchEntry) => string) => (a: SearchEntry, b: SearchEntry) =>
  timeOf(a) === timeOf(b) ? 0 : timeOf(a) > timeOf(b) ? -1 : 1;

/** Every conversation of the listed projects whose title or project holds the words. */
export function searchConversations<P extends ProjectRecord>(
  projects: readonly P[],
  conversations: Readonly<Record<string, readonly ConversationRecord[]>>,
  query: string,
): SearchSections<P> {
  const words = query.trim().toLocaleLowerCase();
  const found = projects
    .flatMap((project) =>
      (conversations[project.id] ?? []).map((conversation) => ({ project, conversation })),
    )
    .filter(({ project, conversation }) =>
      `${conversation.title} ${project.name}`.toLocaleLowerCase().includes(words),
    );
  return {
    pinned: found
      .filter(({ conversation }) => conversation.pinnedAt)
      .sort(latestFirst(({ conversation }) => conversation.pinnedAt ?? '')),
    recent: found
      .filter(({ conversation }) => !conversation.pinnedAt)
      .sort(latestFirst(({ conversation }) => conversation.updatedAt)),
  };
}
