import { create } from 'zustand';
import { listOf } from '../../../shared/jsonValues';
import { withMember } from '../../../shared/withMember';
import { readJsonEntry, writeEntry } from '../../stores/pageStorage';

const STORAGE_KEY = 'quenda:collapsedProjectIds';

interface CollapsedProjects {
  readonly ids: ReadonlySet<string>;
  /** Folds a work or unfolds it; without a direction, the other way round. */
  fold(id: string, isCollapsed?: boolean): void;
}

/** Which works are folded in the sidebar. */
export const useCollapsedProjects = create<CollapsedProjects>()((set, get) => ({
  ids: new Set(listOf(readJsonEntry(STORAGE_KEY)).filter((id) => typeof id === 'string')),
  fold(id, isCollapsed) {
    const ids = withMember(get().ids, id, isCollapsed);
    if (ids === get().ids) return;
    set({ ids });
    writeEntry(STORAGE_KEY, JSON.stringify([...ids]));
  },
}));
