import { BookOpen, CodeXml, Download, Eye, FolderTree } from 'lucide-react';
import { type CSSProperties, useCallback, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { isMarkdownPath } from '../../shared/fileKinds';
import { isCloudId } from '../../shared/isCloudId';
import type { ListedProject } from '../bridge/projectOperations';
import { projectCapabilities } from '../cloud/cloudIds';
import { IconButton } from '../kit/Button';
import { FileKindIcon } from '../kit/FileKindIcon';
import { PathName } from '../kit/PathName';
import { isHtmlPath } from '../reading/document/addresses';
import { follow, keepFollowing } from '../stores/documents/keepFollowing';
import { flushEdits } from '../stores/documents/saveDocument';
import { canBeSaved, readOnlyReason } from '../stores/documents/saveDraft';
import { type OpenFile, openedAs } from '../stores/rightPanelTabs';
import { useSettingsStore } from '../stores/settingsStore';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { downloadCloudFile } from './downloadCloudFile';
import { FileBody } from './FileBody';
import { clampFileTreeWidth } from './fileTreeWidth';
import type { FoundLine } from './foundLine';
import { ReadOnlyChip, SaveState } from './SaveState';
import { FileTree } from './tree/FileTree';
import { useAutosave } from './useAutosave';
import { useKeptPlace } from './useKeptPlace';
import { type ViewMode, viewModeOf } from './viewMode';

/**
 * The way in which the author looks at a file, until another one is opened. Who writes in a plain text goes on writing
 * there when the agent makes Markdown of it.
 */
function useViewMode(file: OpenFile | null, isReadOnly: boolean) {
  const tabKind = useWorkspaceStore(({ rightPanelTab }) => rightPanelTab);
  const path = file?.path ?? '';
  const opened = { subject: `${tabKind}:${openedAs(file)}`, mode: viewModeOf(path, false) };
  const [chosen, setChosen] = useState(opened);
  // Another file begins anew, and so does this one when the author comes back to it.
  if (chosen.subject !== opened.subject) setChosen(opened);
  const choose = (mode: ViewMode) => setChosen({ ...opened, mode });
  return [viewModeOf(path, isReadOnly, chosen.mode), choose] as const;
}

/** The tree shows until the author turns to the document. */
function useTreeVisibility() {
  const [isVisible, setIsVisible] = useState(true);
  const opened = useWorkspaceStore(({ fileTreeOpenSignal }) => fileTreeOpenSignal);
  const searched = useWorkspaceStore(({ searchFocusSignal }) => searchFocusSignal);
  useEffect(() => {
    if (opened > 0 || searched > 0) setIsVisible(true);
  }, [opened, searched]);
  return [isVisible, setIsVisible] as const;
}

/** The documents of a work: a tree, and a place to read and write the open one. */
export function FilesView({
  project,
  panelWidth,
  isActive,
}: {
  readonly project: ListedProject;
  readonly panelWidth: number;
  readonly isActive: boolean;
}) {
  const file = useWorkspaceStore(({ selectedFile }) => selectedFile);
  const draft = useWorkspaceStore(({ draftFileContent }) => draftFileContent);
  const folder = useWorkspaceStore(({ fileDirectory }) => fileDirectory);
  const tabId = useWorkspaceStore(({ activeRightPanelTabId }) => activeRightPanelTabId);
  const pendingPath = useWorkspaceStore(({ pendingDiskFilePath }) => pendingDiskFilePath);
  const viewer = useRef<HTMLDivElement>(null);
  const [isTreeVisible, setIsTreeVisible] = useTreeVisibility();
  const hideTree = useCallback(() => setIsTreeVisible(false), [setIsTreeVisible]);

  const isEditable = file !== null && canBeSaved(project.id, file);
  const reason = file ? readOnlyReason(file) : undefined;
  const isReadOnly = !projectCapabilities(project.id).editFiles || reason !== undefined;
  const [mode, chooseMode] = useViewMode(file, isReadOnly);
  const turnTo = (next: ViewMode) => {
    flushSync(() => chooseMode(next));
    // Space and the page keys turn the pages now, and no longer press the switch.
    if (next === 'read') viewer.current?.querySelector<HTMLElement>('.file-scroll')?.focus();
  };
  const isChangedOnDisk = file !== null && pendingPath === file.path;
  const status = useAutosave(file, draft, isEditable, isChangedOnDisk);
  const [found, setFound] = useState<FoundLine>();
  useKeptPlace(viewer, `${project.id}:${openedAs(file)}`, mode, found);

  // The tab that was left has its text saved. The one that is shown kept its document meanwhile, and
  // the agent may have written to that.
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever another tab is the active one.
  useEffect(() => {
    void flushEdits(true).then(() => (isActive ? follow().catch(() => {}) : undefined));
  }, [tabId, isActive]);
  // What changes in the cloud, the conversation there tells.
  const isFollowed = isActive && projectCapabilities(project.id).localDirectory;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another document is followed anew.
  useEffect(() => (isFollowed ? keepFollowing() : undefined), [isFollowed, file?.path]);
  // Another page may take the place of the workspace before the next timed save.
  useEffect(() => () => void flushEdits(true), []);

  const showsTree = isActive && isTreeVisible;
  const treeWidth = clampFileTreeWidth(
    useSettingsStore(({ fileTreeWidth }) => fileTreeWidth),
    panelWidth,
  );
  return (
    <>
      <div className="file-bar">
        <Breadcrumb projectName={project.name} file={file} folder={folder} />
        {file && <ViewSwitches file={file} mode={mode} isReadOnly={isReadOnly} onChoose={turnTo} />}
        {file && isCloudId(project.id) && (
          <IconButton
            icon={Download}
            title="下载"
            onClick={() => void downloadCloudFile(project.id, file.path)}
          />
        )}
        <IconButton
          icon={FolderTree}
          title={isTreeVisible ? '隐藏文件列表' : '显示文件列表'}
          aria-expanded={isTreeVisible}
          data-tree-switch=""
          onClick={() => setIsTreeVisible(!isTreeVisible)}
        />
      </div>
      <div
        className="file-body"
        ref={viewer}
        style={showsTree ? ({ '--tree-room': `${treeWidth + 20}px` } as CSSProperties) : undefined}
      >
        <FileBody
          projectId={project.id}
          file={file}
          draft={draft}
          mode={mode}
          isEditable={isEditable}
          viewer={viewer}
        />
        {reason && <ReadOnlyChip reason={reason} />}
        {isEditable && <SaveState status={status} isChangedOnDisk={isChangedOnDisk} />}
        <FileTree
          projectId={project.id}
          width={treeWidth}
          onResize={(width) =>
            useSettingsStore.getState().setFileTreeWidth(clampFileTreeWidth(width, panelWidth))
          }
          isVisible={showsTree}
          onHide={hideTree}
          onFound={setFound}
        />
      </div>
    </>
  );
}

function Breadcrumb({
  projectName,
  file,
  folder,
}: {
  readonly projectName: string;
  readonly file: OpenFile | null;
  readonly folder: string;
}) {
  const path = file?.path ?? folder;
  return (
    <div className="crumbs">
      <span>{projectName}</span>
      <span>›</span>
      {path ? (
        <b>
          <FileKindIcon path={path} kind={file ? 'file' : 'directory'} />
          <PathName path={path} />
        </b>
      ) : (
        <span>选择文件</span>
      )}
    </div>
  );
}

function ViewSwitches({
  file: { path },
  mode,
  isReadOnly,
  onChoose,
}: {
  readonly file: OpenFile;
  readonly mode: ViewMode;
  readonly isReadOnly: boolean;
  readonly onChoose: (mode: ViewMode) => void;
}) {
  if (isReadOnly) return null;
  const isMarkdown = isMarkdownPath(path);
  const [isRead, isPreview] = [mode === 'read', mode === 'preview'];
  return (
    <>
      {isMarkdown && (
        <IconButton
          icon={BookOpen}
          title={isRead ? '退出阅读视图' : '阅读视图'}
          aria-pressed={isRead}
          onClick={() => onChoose(isRead ? 'preview' : 'read')}
        />
      )}
      {(isMarkdown || isHtmlPath(path)) && (
        <IconButton
          icon={isPreview ? CodeXml : Eye}
          title={isPreview ? '查看源码' : '查看预览'}
          onClick={() => onChoose(isPreview ? 'source' : 'preview')}
        />
      )}
    </>
  );
}
