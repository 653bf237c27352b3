import { type FormEvent, useId, useState } from 'react';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Field } from '../../kit/Field';
import { FormError } from '../../kit/FormError';
import { freeBookTitle, validateBookTitle } from '../model/books';
import { createBook } from '../state/bookActions';
import { useWorkbench } from '../state/workbench';
import style from './dialogs.module.css';

export function CreateBookDialog({ onClose }: { readonly onClose: () => void }) {
  const [title, setTitle] = useState(() => freeBookTitle(useWorkbench.getState().books));
  const [error, setError] = useState('');
  const ids = useId();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    const refusal = validateBookTitle(title);
    if (refusal) setError(refusal);
    else createBook(title);
  };
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={480}
      title="创建新的参考书"
      description="一本参考书就是一个拆书项目；先填书名，之后在项目里添加 TXT 资产。"
      footer={
        <>
          <span className={`grow fine ${style.foot}`}>创建后在项目里添加 TXT，再新建拆解</span>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" form={ids} tone="primary" disabled={!title.trim()}>
            创建参考书
          </Button>
        </>
      }
    >
      <form id={ids} onSubmit={submit}>
        <Field
          label="参考书名称"
          maxLength={40}
          placeholder="例如：云城来信"
          value={title}
          onFocus={(event) => event.target.select()}
          onChange={(event) => {
            setTitle(event.target.value);
            setError('');
          }}
        />
        <FormError>{error}</FormError>
        <p className={style.note}>
          名称默认取上传的 TXT 文件名，也可以现在改；项目里可继续添加多个分卷 TXT。
        </p>
        <p className={style.note}>
          参考书会在当前项目的本地书库中建立独立目录，用来存放这个分卷的
          TXT、章节索引与后续拆解产物。
        </p>
      </form>
    </Dialog>
  );
}
