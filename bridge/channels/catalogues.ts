import type { ExpertRecord, LocalExpertInput } from '../../shared/records/expert';
import type {
  DramaPitchList,
  LibraryBook,
  PromptShortcut,
  ZeroStateExamples,
  ZeroStateLabels,
  ZeroStateTask,
} from '../../shared/records/feeds';
import type {
  MaterialRecord,
  MaterialRefreshResult,
  MaterialUseResult,
} from '../../shared/records/material';
import type { ProjectScene } from '../../shared/records/project';
import { request } from '../contract';

/** Personas of the agent. */
export const expertChannels = {
  listExperts: request<() => ExpertRecord[]>('experts:list'),
  saveLocalExpert:
    request<(projectId: string | undefined, expert: LocalExpertInput, id?: string) => ExpertRecord>(
      'experts:saveLocal',
    ),
  deleteLocalExpert: request<(id: string) => void>('experts:deleteLocal'),
};

/** Folders of writing material that an author can take into a project. */
export const materialChannels = {
  listMaterials: request<(projectId: string) => MaterialRecord[]>('materials:list'),
  refreshMaterials:
    request<(projectId: string, hubUrl?: string) => MaterialRefreshResult>('materials:refresh'),
  useMaterial:
    request<(projectId: string, materialId: string, version?: string) => MaterialUseResult>(
      'materials:use',
    ),
};

/** What the maker's service offers an author who looks for a beginning. */
export const feedChannels = {
  searchLibraryBooks: request<(query: string, limit?: number) => LibraryBook[]>('library:search'),
  listPromptShortcuts: request<() => PromptShortcut[]>('promptShortcuts:list'),
  getZeroStateExamples:
    request<(scene: ProjectScene, task: ZeroStateTask) => ZeroStateExamples>('zeroState:examples'),
  getZeroStateLabels: request<(scene: ProjectScene) => ZeroStateLabels>('zeroState:labels'),
  listDramaPitch: request<() => DramaPitchList>('dramaPitch:list'),
};
