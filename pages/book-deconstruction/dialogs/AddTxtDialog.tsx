import { Check, X } from 'lucide-react';
import { useState } from 'react';
import { baseName } from '../../../shared/paths';
import { inOrderOfNumerals } from '../../../shared/sorting';
import { bridge } from '../../bridge/bridge';
import { Button, IconButton } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { FormError } from '../../kit/FormError';
import { Icon } from '../../kit/Icon';
import { useOneAction } from '../../stores/useOneAction';
import { volumeNameOf } from '../model/books';
import type { ReferenceBook } from '../model/records';
import { addTxtFiles, type TxtFile } from '../state/volumeActions';
import style from './dialogs.module.css';

const isTxt = ({ filePath }: TxtFile) => /\.txt$/i.test(filePath);

/** Some systems name the file first that was clicked last. */
function inVolumeOrder(files: readonly TxtFile[]): readonly TxtFile[] {
  const names = inOrderOfNumerals(files.map(({ fileName }) => fileName));
  return files.toSorted((a, b) => names.indexOf(a.fileName) - names.indexOf(b.fileName));
}

export function AddTxtDialog({
  book,
  onClose,
}: {
  readonly book: ReferenceBook;
  readonly onClose: () => void;
}) {
  const [files, setFiles] = useState<readonly TxtFile[]>([]);
  const { isBusy: isPicking, error, act } = useOneAction();

  const pick = () =>
    act(async () => {
      const picked = await bridge.chooseExternalFiles();
      const chosen = picked.map(({ label, path = '' }) => ({
        fileName: label || baseName(path),
        filePath: path,
      }));
      const texts = inVolumeOrder(chosen.filter(isTxt));
      const others = chosen.filter((file) => !isTxt(file)).map(({ fileName }) => fileName);
      setFiles((before) => [
        ...new Map([...before, ...texts].map((file) => [file.filePath, file])).values(),
      ]);
      if (texts.length === 0) throw new Error('未选择 .txt 文件');
      if (others.length > 0) throw new Error(`只能添加 .txt 文件，没有加入：${others.join('、')}`);
    }, '选择文件失败');

  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={520}
      badge={<small className={style.eyebrow}>拆解资产</small>}
      title="添加 TXT"
      description={`加入《${book.title}》，按上传顺序参与章节合并；可多次添加形成多个分卷。`}
      footer={
        <>
          <span className={`grow fine ${style.foot}`}>
            {files.length > 0 ? `已选 ${files.length} 个 TXT` : '尚未选择文件'}
          </span>
          <Button onClick={onClose}>取消</Button>
          <Button
            tone="primary"
            disabled={files.length === 0}
            onClick={() => {
              void addTxtFiles(book, files);
              onClose();
            }}
          >
            添加 TXT
          </Button>
        </>
      }
    >
      <button type="button" className={style.pick} disabled={isPicking} onClick={pick}>
        {isPicking ? '正在打开文件选择器…' : '选择本地 TXT 文件'}
        <small>选好后上传解析，生成章节索引与字数</small>
      </button>
      {files.length > 0 && (
        <ul className={style.chosen}>
          {files.map(({ fileName, filePath }) => (
            <li key={filePath} className="row-flex">
              <Icon of={Check} className="is-success" />
              <span className="grow">
                {fileName}
                <small>卷名 {volumeNameOf(fileName)} · 上传后解析章节与字数</small>
              </span>
              <IconButton
                icon={X}
                isSmall
                title={`移除 ${fileName}`}
                onClick={() => setFiles(files.filter((file) => file.filePath !== filePath))}
              />
            </li>
          ))}
        </ul>
      )}
      <FormError>{error}</FormError>
      <p className={style.note}>
        上传后在后台解析正文、生成章节索引；进度与失败原因显示在资产列表。
      </p>
    </Dialog>
  );
}
