import { CircleAlert } from 'lucide-react';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import { useOneAction } from '../../stores/useOneAction';
import type { ReferenceBook } from '../model/records';
import { deleteBook } from '../state/bookActions';
import { useWorkbench } from '../state/workbench';

export function DeleteBookDialog({
  book,
  onClose,
}: {
  readonly book: ReferenceBook;
  readonly onClose: () => void;
}) {
  const { isBusy, act } = useOneAction();
  const runs = useWorkbench(
    ({ records }) => records.filter(({ bookId }) => bookId === book.id).length,
  );
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={440}
      badge={<Icon of={CircleAlert} size={20} className="is-danger" />}
      title={`删除《${book.title}》`}
      description={`会删除这本书的章节索引、全部拆解成品与运行记录，共 ${runs} 次拆解，不可恢复。`}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button
            tone="danger"
            isBusy={isBusy}
            disabled={isBusy}
            onClick={() => act(() => deleteBook(book))}
          >
            删除
          </Button>
        </>
      }
    >
      你上传的 {book.assets.length} 个 TXT 原文不会被删除；已导入写作项目的快照也不受影响。
    </Dialog>
  );
}
