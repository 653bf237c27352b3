import { AddTxtDialog } from './dialogs/AddTxtDialog';
import { ChaptersDialog } from './dialogs/ChaptersDialog';
import { CreateBookDialog } from './dialogs/CreateBookDialog';
import { DeleteBookDialog } from './dialogs/DeleteBookDialog';
import { ImportDialog } from './dialogs/ImportDialog';
import { RunLogDialog } from './dialogs/RunLogDialog';
import { openDialog, useWorkbench } from './state/workbench';

export function WorkbenchDialogs({ projectId }: { readonly projectId: string }) {
  const dialog = useWorkbench((state) => state.dialog);
  const onClose = () => openDialog(null);
  switch (dialog?.kind) {
    case 'create-book':
      return <CreateBookDialog onClose={onClose} />;
    case 'add-txt':
      return <AddTxtDialog book={dialog.book} onClose={onClose} />;
    case 'chapters':
      return <ChaptersDialog book={dialog.book} onClose={onClose} />;
    case 'delete-book':
      return <DeleteBookDialog book={dialog.book} onClose={onClose} />;
    case 'import':
      return <ImportDialog record={dialog.record} projectId={projectId} onClose={onClose} />;
    case 'run-log':
      return <RunLogDialog title={dialog.title} text={dialog.text} onClose={onClose} />;
    default:
      return null;
  }
}
