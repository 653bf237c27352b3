import { ChevronRight, Folder, Trash2 } from 'lucide-react';
import { useMemo } from 'react';
import { parentPath } from '../../../shared/paths';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { LANDING } from '../../shell/keptFocus';
import { type ArtifactFile, recordVersionDir, resolveFile } from '../model/artifacts';
import { anchorsOf } from '../model/chapters';
import type { DeconstructionRecord } from '../model/records';
import { buildSampleArtifacts, buildSampleRecord } from '../model/sample';
import {
  askDeleteRecord,
  closeReader,
  continueRecord,
  openFolder,
  openSample,
} from '../state/resultActions';
import { openDialog, useParts, useWorkbench } from '../state/workbench';
import { ArtifactText } from './ArtifactText';
import { ArtifactTree, useClosedFolders } from './ArtifactTree';
import { BackButton } from './BackButton';
import style from './reader.module.css';

const INDEX = '索引.md';
const RUN_LOG = '_log/运行日志.md';

const showFile = (filePath: string) => useWorkbench.setState({ filePath });

function Facts({ record }: { readonly record: DeconstructionRecord }) {
  const { bookTitle, volumeLabels, scope, sourceFolder } = record;
  return (
    <aside className={style.facts}>
      <h2>本次拆解</h2>
      <dl>
        <dt>参考书</dt>
        <dd>{bookTitle}</dd>
        <dt>覆盖资产</dt>
        <dd>{volumeLabels.join('、')}</dd>
        <dt>覆盖范围</dt>
        <dd>
          第 {scope.start}–{scope.end} 章
        </dd>
        <dt>来源标注</dt>
        <dd>{anchorsOf(record) || '未记录来源标注'}</dd>
        <dt>书籍原文位置</dt>
        <dd>{sourceFolder}/</dd>
        <dt>本次成果位置</dt>
        <dd>{record.folder}/</dd>
      </dl>
      <Button isSmall onClick={() => showFile(RUN_LOG)}>
        查看运行日志
      </Button>
    </aside>
  );
}

/** The files, the one that is read, and where it comes from. */
function Columns({
  record,
  files,
  versionDir,
}: {
  readonly record: DeconstructionRecord;
  readonly files: readonly ArtifactFile[];
  readonly versionDir?: string;
}) {
  const filePath = useWorkbench((state) => state.filePath);
  const file = resolveFile(files, filePath, versionDir);
  const folding = useClosedFolders();
  return (
    <div className={style.columns}>
      <div className={style.files}>
        <h2>拆解内容 · {files.length}</h2>
        {files.length === 0 && <p className="faint">还没有成品文件。</p>}
        <ArtifactTree
          {...LANDING}
          folding={folding}
          label="拆解内容文件"
          files={files}
          selectedPath={file?.path}
          isFollowing={filePath !== INDEX}
          onSelect={showFile}
        />
      </div>
      <section
        className={style.text}
        aria-label="正文"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the text is scrolled by keys.
        tabIndex={0}
      >
        {file ? (
          <ArtifactText key={file.path} bookId={record.bookId} file={file} onOpen={showFile} />
        ) : (
          <p className="empty">这次拆解还没有产出成品文件。运行可能仍在进行，或该范围尚未落盘。</p>
        )}
        {record.sample && (
          <p className={classes('is-warning', style.sample)}>样板内容，不是真实拆解产物。</p>
        )}
      </section>
      <Facts record={record} />
    </div>
  );
}

function Crumbs({
  record: { bookTitle, taskName },
  onBack,
}: {
  readonly record: DeconstructionRecord;
  readonly onBack: () => void;
}) {
  return (
    <nav className="crumbs" aria-label="位置">
      <button type="button" onClick={onBack}>
        {bookTitle}
      </button>
      <Icon of={ChevronRight} size={12} />
      <b>{taskName}</b>
    </nav>
  );
}

/** All results of a book, over all of its versions. */
export function Reader({ record }: { readonly record: DeconstructionRecord }) {
  const { ledger, files, filePath } = useParts('ledger', 'files', 'filePath');
  const versionDir = recordVersionDir(record.id, ledger);
  const shown = files && resolveFile(files, filePath, versionDir);
  return (
    <div className={`fill ${style.reader}`}>
      <div className="file-bar">
        <BackButton onClick={closeReader}>返回拆解成果</BackButton>
        <Crumbs record={record} onBack={closeReader} />
        <span className="faint">全书成品 · 跨版本</span>
        <Button
          tone="quiet"
          isSmall
          icon={Folder}
          title="在文件管理器里打开这个文件所在的文件夹"
          aria-label="打开成品存放的文件夹"
          onClick={() => openFolder(record.bookId, parentPath(shown?.path ?? ''))}
        >
          打开所在文件夹
        </Button>
      </div>
      <div className={classes('file-bar', style.acts)}>
        <Button isSmall onClick={() => openDialog({ kind: 'import', record })}>
          导入写作项目
        </Button>
        <Button tone="quiet" isSmall onClick={() => continueRecord(record, 'expand')}>
          继续拆更多章节
        </Button>
        <Button tone="quiet" isSmall onClick={() => continueRecord(record, 'refocus')}>
          换重点再拆
        </Button>
        <Button tone="quiet" isSmall onClick={openSample}>
          对照样板
        </Button>
        <span className="grow" />
        <Button
          tone="quiet"
          isSmall
          icon={Trash2}
          className="is-danger"
          aria-label={`删除拆解：${record.taskName}`}
          onClick={() => askDeleteRecord(record)}
        >
          删除
        </Button>
      </div>
      {record.status === 'stopped' && (
        <p className="notice notice-warning">
          该任务已停止，已完成 {record.completedBatches}/{record.totalBatches} 批并保留检查点。
        </p>
      )}
      {files && <Columns record={record} files={files} versionDir={versionDir} />}
    </div>
  );
}

export const closeSample = () => useWorkbench.setState({ isSampleOpen: false });

/** A finished deconstruction to look at. */
export function SampleReader() {
  const { record, files } = useMemo(() => {
    const sample = buildSampleRecord();
    return { record: sample, files: buildSampleArtifacts(sample) };
  }, []);
  return (
    <div className={`fill ${style.reader}`}>
      <div className="file-bar">
        <BackButton onClick={closeSample}>返回</BackButton>
        <Crumbs record={record} onBack={closeSample} />
        <span className="faint">样板 · 只读</span>
      </div>
      <p className={classes('file-bar faint', style.acts)}>
        样板是只读示例，不能续拆、导入或删除。
      </p>
      <Columns record={record} files={files} />
    </div>
  );
}
