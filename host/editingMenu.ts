import type { ContextMenuParams } from 'electron';
import { desktop, type Window } from './desktop/port';

type Place = Pick<ContextMenuParams, 'editFlags' | 'isEditable' | 'selectionText'>;

/**
 * Under Electron a text field has no menu of its own. Where the pages draw one for what lies under
 * the pointer, no such event arrives.
 */
export function installEditingMenu({ webContents }: Window): void {
  webContents.on('context-menu', (_event, { isEditable, selectionText, editFlags }: Place) => {
    if (!isEditable && !selectionText.trim()) return;
    const { canCut, canCopy, canPaste, canSelectAll } = editFlags;
    const copy = { role: 'copy', label: '复制', enabled: canCopy } as const;
    const menu = desktop.Menu.buildFromTemplate(
      isEditable
        ? [
            { role: 'cut', label: '剪切', enabled: canCut },
            copy,
            { role: 'paste', label: '粘贴', enabled: canPaste },
            { type: 'separator' },
            { role: 'selectAll', label: '全选', enabled: canSelectAll },
          ]
        : [copy],
    );
    menu.popup();
  });
}
