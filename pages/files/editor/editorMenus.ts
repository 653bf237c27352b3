import { EditorState, Transaction } from '@codemirror/state';
import type { CrepeBuilder } from '@milkdown/crepe/builder';
import { blockEdit } from '@milkdown/crepe/feature/block-edit';
import { codeMirror } from '@milkdown/crepe/feature/code-mirror';
import { cursor } from '@milkdown/crepe/feature/cursor';
import { imageBlock } from '@milkdown/crepe/feature/image-block';
import { latex } from '@milkdown/crepe/feature/latex';
import { linkTooltip } from '@milkdown/crepe/feature/link-tooltip';
import { placeholder } from '@milkdown/crepe/feature/placeholder';
import { table } from '@milkdown/crepe/feature/table';

export interface EditorLook {
  /** Of the page that is written on. */
  readonly className: string;
  readonly placeholder: string;
  readonly readOnly: boolean;
  /** The address under which the page can show a picture that a document names. Until it comes, the name counts. */
  readonly imageUrl?: (reference: string) => string | Promise<string>;
}

/** Between the handle and its block, in pixels. */
const HANDLE_GAP = 2;

/** The document alone remembers the steps in its code: by a second memory undo would bring them back. */
const noMemoryOfItsOwn = EditorState.transactionExtender.of(() => ({
  annotations: Transaction.addToHistory.of(false),
}));

const insertMenu = {
  textGroup: {
    label: '文字',
    text: { label: '正文' },
    h1: { label: '一级标题' },
    h2: { label: '二级标题' },
    h3: { label: '三级标题' },
    h4: null,
    h5: null,
    h6: null,
    quote: { label: '引用' },
    divider: { label: '分隔线' },
  },
  listGroup: {
    label: '列表',
    bulletList: { label: '无序列表' },
    orderedList: { label: '有序列表' },
    taskList: { label: '任务列表' },
  },
  advancedGroup: {
    label: '更多',
    image: { label: '图片' },
    codeBlock: { label: '代码块' },
    table: { label: '表格' },
    math: { label: '公式' },
  },
};

/** What an author can do in the editor, with the kit's own words in Chinese. */
export function addFeatures(
  crepe: CrepeBuilder,
  { placeholder: text, readOnly, imageUrl }: EditorLook,
): void {
  crepe
    .addFeature(codeMirror, {
      extensions: [noMemoryOfItsOwn],
      searchPlaceholder: '查找语言',
      noResultText: '没有结果',
      copyText: '复制',
      previewLabel: '预览',
      previewToggleText: (isPreviewOnly) => (isPreviewOnly ? '编辑' : '收起'),
    })
    .addFeature(linkTooltip, { inputPlaceholder: '粘贴链接…' })
    .addFeature(imageBlock, {
      blockUploadButton: '',
      inlineUploadButton: '',
      blockUploadPlaceholderText: '图片的地址，或它在项目里的路径',
      inlineUploadPlaceholderText: '图片的地址，或它在项目里的路径',
      blockCaptionPlaceholderText: '图片说明',
      blockConfirmButton: '确定',
      ...(imageUrl && { proxyDomURL: imageUrl }),
    })
    .addFeature(table)
    .addFeature(latex);
  if (readOnly) return;
  crepe
    .addFeature(blockEdit, { ...insertMenu, blockHandle: { getOffset: () => HANDLE_GAP } })
    .addFeature(placeholder, { text, mode: 'doc' })
    // The library's own caret is an endless animation, which never lets a resting page sleep.
    .addFeature(cursor, { virtual: false });
}
