import { GripVertical, X } from 'lucide-react';
import { grouped } from '../../../shared/numbers';
import type { BookImportJob } from '../../../shared/records/book';
import { Button, IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { ProgressBar } from '../../kit/ProgressBar';
import type { LedgerFileRow } from '../model/coverageTexts';
import type { BookAsset } from '../model/records';
import { askRemoveVolume } from '../state/volumeActions';
import style from './source.module.css';
import type { useOrdering } from './useOrdering';

const STAGES = {
  reading: '读取原文',
  splitting: '解析分章',
  indexing: '建立索引',
  done: '完成',
  failed: '分析失败',
};

const FINGERPRINT_END = -8;

function factsOf(asset: BookAsset, job: BookImportJob | undefined): readonly string[] {
  if (asset.analysisState === 'failed') return ['分析失败'];
  if (asset.analysisState === 'pending') {
    return job ? ['分析中', STAGES[job.stage], `${job.percent}%`] : ['分析中'];
  }
  return [
    `${grouped(asset.chapterCount)} 章`,
    `约 ${grouped(asset.wordCount)} 字`,
    `文件标识 ${asset.fingerprint.slice(FINGERPRINT_END) || '—'}`,
  ];
}

function Progress({ job }: { readonly job: BookImportJob | undefined }) {
  const percent = job?.percent ?? 0;
  return (
    <>
      <ProgressBar label="资产分析进度" percent={percent} className={style.bar} />
      <p>{job ? `已处理 ${job.doneAssets}/${job.totalAssets} 个资产` : '正在解析…'}</p>
    </>
  );
}

/** One text file of the book, with its place in the order of chapters. */
export function VolumeRow({
  asset,
  position,
  row,
  job,
  ordering: { isDragged, dragging, onKeyDown },
  onRetry,
}: {
  readonly asset: BookAsset;
  readonly position: number;
  readonly row: LedgerFileRow | undefined;
  readonly job: BookImportJob | undefined;
  readonly ordering: ReturnType<ReturnType<typeof useOrdering>>;
  readonly onRetry: () => void;
}) {
  const { assetId, fileName, volumeName, analysisState, analysisError } = asset;
  const isFailed = analysisState === 'failed';
  return (
    <li className={classes(isDragged && style.isDragged)} {...dragging}>
      <button
        type="button"
        className={style.grip}
        aria-label={`移动 ${fileName}`}
        title="拖动排序，或按 Alt+↑ 与 Alt+↓"
        onKeyDown={onKeyDown}
      >
        <Icon of={GripVertical} size={14} />
      </button>
      <p className={style.name}>
        <span className="tag">第 {position} 卷</span>
        <span className="cut" title={fileName}>
          {fileName}
        </span>
      </p>
      {isFailed ? (
        <Button isSmall onClick={onRetry}>
          重试
        </Button>
      ) : (
        <span />
      )}
      <IconButton
        icon={X}
        isSmall
        title="移出这本书"
        aria-label={`删除资产 ${fileName}`}
        onClick={() => askRemoveVolume(assetId)}
      />
      <p>{[`卷名 ${volumeName}`, ...factsOf(asset, job)].join(' · ')}</p>
      {analysisState === 'pending' && <Progress job={job} />}
      {isFailed && <p className="is-danger">{analysisError || job?.error || '解析失败，请重试'}</p>}
      {row && !isFailed && (
        <p>
          本书内 {row.rangeLabel}
          {row.relationLabel && (
            <span className={classes(row.risky && 'is-warning')}> · {row.relationLabel}</span>
          )}
          {` · ${row.batchLabel} · ${row.uploadedAtLabel}`}
        </p>
      )}
    </li>
  );
}
