import { isMarkdownPath } from '../../shared/fileKinds';
import { isHtmlPath } from '../reading/document/addresses';

/** To read a document, to see or edit it as it will look, or to edit its plain text. */
export type ViewMode = 'read' | 'preview' | 'source';

export function viewModeOf(path: string, isReadOnly: boolean, chosen?: ViewMode): ViewMode {
  if (isReadOnly) return isMarkdownPath(path) ? 'read' : 'source';
  if (chosen) return chosen;
  return isMarkdownPath(path) ? 'read' : isHtmlPath(path) ? 'preview' : 'source';
}
