import { Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { FeatureRelease } from '../../../shared/records/account';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Dialog } from '../../kit/Dialog';
import { Icon, Spinner } from '../../kit/Icon';
import { Tabs } from '../../kit/Tabs';
import { errorText } from '../../stores/errorText';
import { sortReleases, useFeatureReleases } from '../../stores/featureReleases';
import { ReleaseList } from './ReleaseList';
import { type ReleasePlatform, releasePlatformLabels } from './releaseNotes';
import styles from './releases.module.css';

const PLATFORMS = (['web', 'desktop'] as const).map((value) => ({
  value,
  label: releasePlatformLabels[value],
}));

type Answer = readonly FeatureRelease[] | string | undefined;

/** What has been released: the list, why there is none, or nothing while it is being read. */
function useReleases(isOpen: boolean) {
  const [answer, setAnswer] = useState<Answer>();
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    if (!isOpen) return;
    let isDropped = false;
    setAnswer(undefined);
    bridge.getFeatureUpdates().then(
      (list) => {
        if (isDropped) return;
        const releases = list as readonly FeatureRelease[];
        setAnswer(releases);
        useFeatureReleases.getState().markSeen(releases);
      },
      (failure) => !isDropped && setAnswer(errorText(failure, '版本更新读取失败')),
    );
    return () => {
      isDropped = true;
    };
  }, [isOpen, attempt]);
  return { answer, retry: () => setAttempt(attempt + 1) };
}

interface ContentProps {
  readonly answer: Answer;
  readonly platform: ReleasePlatform;
  readonly onRetry: () => void;
}

function Content({ answer, platform, onRetry }: ContentProps) {
  if (answer === undefined) {
    return (
      <p className={`empty ${styles.empty}`} role="status">
        <span>
          <Spinner /> 正在读取版本更新…
        </span>
      </p>
    );
  }
  if (typeof answer === 'string') {
    return (
      <div className={`empty ${styles.empty}`}>
        <p role="alert">{answer}</p>
        <Button isSmall onClick={onRetry}>
          重试
        </Button>
      </div>
    );
  }
  const releases = sortReleases(answer.filter((release) => release.platform === platform));
  if (releases.length > 0) return <ReleaseList key={platform} releases={releases} />;
  return (
    <div className={`empty ${styles.empty}`}>
      <Icon of={Sparkles} />
      <p>
        <b>暂时没有版本更新</b>
        {releasePlatformLabels[platform]}的更新会出现在这里
      </p>
    </div>
  );
}

/** Lives as long as the dialog is open: each opening begins with the first of them. */
function Platforms(content: Omit<ContentProps, 'platform'>) {
  const [platform, setPlatform] = useState<ReleasePlatform>('web');
  return (
    <Tabs
      label="更新所属端"
      className={`fill ${styles.platforms}`}
      value={platform}
      onChange={setPlatform}
      tabs={PLATFORMS}
    >
      <Content {...content} platform={platform} />
    </Tabs>
  );
}

/** What is new in the workbench, version by version. */
export function ReleaseNotesDialog({
  open,
  onClose,
}: {
  readonly open: boolean;
  readonly onClose: () => void;
}) {
  const { answer, retry } = useReleases(open);
  const hasReleases = typeof answer === 'object' && answer.length > 0;
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title="版本更新"
      description="产品近期的新功能与改进"
      spokenDescription="按网页端与客户端分页展示版本记录"
      className={classes('dialog-tall', styles.dialog, hasReleases && styles.isFilled)}
      width={800}
    >
      <Platforms answer={answer} onRetry={retry} />
    </Dialog>
  );
}
