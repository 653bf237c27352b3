import { isEditableTextPath } from '../../shared/fileKinds';
import { bridge } from '../bridge/bridge';
import { projectCapabilities } from '../bridge/cloudIds';
import { type FilesView, hasUnsavedDraft } from '../stores/rightPanelTabs';

/** Writes what the author typed to the file that it belongs to, unless it stands there already. */
export async function saveDraft(projectId: string, view: FilesView): Promise<void> {
  const { selectedFile, draftFileContent } = view;
  const canEdit = projectCapabilities(projectId).editFiles;
  if (!selectedFile || !canEdit || !isEditableTextPath(selectedFile.path)) return;
  if (hasUnsavedDraft(view)) {
    await bridge.writeFile(projectId, selectedFile.path, draftFileContent);
  }
}
