import { isMarkdownPath } from '../../shared/fileKinds';
import { isHtmlPath } from '../reading/document/addresses';

/** To read a document, to see or edit it as it will look, or to edit its plain text. */
export type ViewMode = 'read' | 'preview' | 'source';

/** How a file can be looked at. It opens in the first way. */
function modesOf(path: string): readonly [ViewMode, ...ViewMode[]] {
  if (isMarkdownPath(path)) return ['read', 'preview', 'source'];
  return isHtmlPath(path) ? ['preview', 'source'] : ['source'];
}

export function viewModeOf(path: string, isReadOnly: boolean, chosen?: ViewMode): ViewMode {
  if (isReadOnly) return isMarkdownPath(path) ? 'read' : 'source';
  const modes = modesOf(path);
  return modes.find((mode) => mode === chosen) ?? modes[0];
}
