import { File, FileQuestionMark } from 'lucide-react';
import { type MouseEvent, type RefObject, useCallback, useEffect } from 'react';
import { isEditableTextPath, isImagePath, isMarkdownPath } from '../../shared/fileKinds';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';
import { Net } from '../kit/Net';
import { isHtmlPath, pictureAddress } from '../reading/document/addresses';
import { resolveHtmlAssetPath } from '../reading/document/assetPaths';
import { DocumentReader } from '../reading/document/DocumentReader';
import { proseClass } from '../reading/document/proseClass';
import { resolveProjectFileLink } from '../reading/fileLinks';
import { readPicture } from '../reading/readPicture';
import { isShown } from '../stores/documents/openDocument';
import { openLinkedFile } from '../stores/openProjectFile';
import { type OpenFile, openedAs } from '../stores/rightPanelTabs';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { editableText } from './editor/sourceForm';
import style from './FileBody.module.css';
import { LazyDraftMarkdownEditor } from './LazyDraftMarkdownEditor';
import { HtmlPreview } from './preview/HtmlPreview';
import { ImageFilePreview } from './preview/ImageFilePreview';
import { SourceEditor } from './SourceEditor';
import { SelectionToolbar } from './selection/SelectionToolbar';
import { useSelectedPassage } from './selection/useSelectedPassage';
import type { ViewMode } from './viewMode';

interface OpenDocumentProps {
  readonly projectId: string;
  readonly file: OpenFile;
  readonly draft: string;
  readonly mode: ViewMode;
  readonly isEditable: boolean;
  readonly viewer: RefObject<HTMLElement | null>;
}

/** What there is to see or edit of the open file. */
export function FileBody({
  file,
  ...rest
}: Omit<OpenDocumentProps, 'file'> & { readonly file: OpenFile | null }) {
  if (file && isImagePath(file.path)) {
    return (
      <>
        <span className={`fine ${style.corner}`}>图片预览</span>
        <ImageFilePreview filePath={file.path} projectId={rest.projectId} />
      </>
    );
  }
  if (!file || !isEditableTextPath(file.path)) {
    return (
      <div className={classes('empty', style.empty)}>
        <Icon of={file ? FileQuestionMark : File} size={24} />
        <p>{file ? '暂不支持该类文件预览' : '选择一个文件进行预览或编辑。'}</p>
      </div>
    );
  }
  const key = `${rest.projectId}:${openedAs(file)}`;
  return (
    <Net subject={`${key}:${rest.mode}`}>
      <OpenDocument key={key} file={file} {...rest} />
    </Net>
  );
}

function OpenDocument({ projectId, file, draft, mode, isEditable, viewer }: OpenDocumentProps) {
  const { path } = file;
  const isRich = isMarkdownPath(path) && mode === 'preview';
  const { passage, hide, hideUncommented, noteComment, selectInArea } = useSelectedPassage({
    viewer,
    text: draft,
    isEditable,
    isRich,
  });
  const tabId = useWorkspaceStore(({ activeRightPanelTabId }) => activeRightPanelTabId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a selection goes with the view that showed it.
  useEffect(hide, [hide, mode, tabId]);
  const edit = useCallback(
    (text: string, written?: OpenFile) => {
      hideUncommented();
      // An editor on its way out must not write into the document that comes after.
      if (isShown(projectId, path)) useWorkspaceStore.getState().setDraftFileContent(text, written);
    },
    [hideUncommented, projectId, path],
  );
  /** The address under which the editor can show a picture that the document names. */
  const imageUrl = useCallback(
    (reference: string) => {
      const address = pictureAddress(reference);
      const picture = resolveHtmlAssetPath(path, address);
      return picture ? readPicture(projectId, picture).catch(() => address) : address;
    },
    [projectId, path],
  );
  /** The editor shows the address of a link beside it. A file opens here, not in a window of its own. */
  const openLink = (event: MouseEvent) => {
    const address = event.target instanceof Element && event.target.closest('.link-display');
    const linked = address && resolveProjectFileLink(path, address.textContent);
    if (!linked) return;
    event.preventDefault();
    openLinkedFile(linked);
  };

  if (mode === 'preview' && isHtmlPath(path)) {
    return <HtmlPreview projectId={projectId} path={path} html={draft} />;
  }
  if (mode === 'read') {
    return <DocumentReader text={editableText(draft)} path={path} onOpenFile={openLinkedFile} />;
  }
  return (
    <>
      {isRich ? (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: the link in it hears keys.
        <div className="file-scroll" onClick={openLink}>
          <LazyDraftMarkdownEditor
            className={proseClass(path, draft)}
            content={draft}
            file={file}
            editorKey={`${projectId}:${openedAs(file)}:draft`}
            deskKey={`${projectId}:${path}`}
            placeholder="开始编辑 Markdown..."
            onContentChange={edit}
            imageUrl={imageUrl}
          />
        </div>
      ) : (
        <SourceEditor
          document={`${projectId}:${path}`}
          text={draft}
          file={file}
          readOnly={!isEditable}
          onChange={edit}
          onSelect={selectInArea}
        />
      )}
      {isEditable && passage && (
        <SelectionToolbar
          key={passage.content}
          passage={passage}
          path={path}
          onComment={noteComment}
          onDone={hide}
        />
      )}
    </>
  );
}
