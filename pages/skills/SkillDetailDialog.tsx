import { useState } from 'react';
import type { SkillRecord } from '../../shared/records/skill';
import { Button } from '../kit/Button';
import { copyTextToClipboard } from '../kit/clipboard';
import { Dialog } from '../kit/Dialog';
import { useOneAction } from '../stores/useOneAction';
import { CommunitySkillActions } from './CommunitySkillActions';
import detail from './detail.module.css';
import { OfficialSkillActions } from './OfficialSkillActions';
import { SkillTile } from './SkillMark';
import style from './skills.module.css';
import {
  SOURCE_LABELS,
  skillExamplePhrases,
  skillInvocationCommand,
  skillSummary,
  skillTags,
} from './skillTexts';
import { UserSkillActions, UserSkillPackage } from './UserSkillDetail';

const COPIED_MS = 1600;

function CopyCommand({ skill }: { readonly skill: SkillRecord }) {
  const [isCopied, setIsCopied] = useState(false);
  const copy = async () => {
    try {
      await copyTextToClipboard(skillInvocationCommand(skill));
    } catch {
      return;
    }
    setIsCopied(true);
    setTimeout(() => setIsCopied(false), COPIED_MS);
  };
  return <Button onClick={() => void copy()}>{isCopied ? '已复制' : '复制调用命令'}</Button>;
}

/** What a skill is for, how one asks for it, and all that can be done with it. */
export function SkillDetailDialog({
  skill,
  onClose,
  onUse,
}: {
  readonly skill: SkillRecord;
  readonly onClose: () => void;
  /** Ends when the skill is there to be used: it may have to be installed first. */
  readonly onUse: () => Promise<void>;
}) {
  const { name, description, source, version, latestVersion, installed } = skill;
  const phrases = skillExamplePhrases(skill);
  const { isBusy, act } = useOneAction();
  const isMissing = source === 'community' && !installed;
  const copy = <CopyCommand skill={skill} />;
  const origin = (
    <p className="faint">
      来源：{SOURCE_LABELS[source]}
      <br />
      版本：{version || (installed ? '随客户端' : '未安装')}
      {latestVersion && latestVersion !== version && (
        <>
          <br />
          最新：{latestVersion}
        </>
      )}
    </p>
  );
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={720}
      className={detail.detail}
      badge={<SkillTile skill={skill} />}
      title={name}
      description={skillSummary(skill)}
    >
      <div className={detail.about}>
        <p className={`wrap-tags ${style.tags}`}>
          {[SOURCE_LABELS[source], ...skillTags(skill)].map((tag) => (
            <span key={tag} className="tag">
              {tag}
            </span>
          ))}
        </p>
        <h3>适用场景</h3>
        <p>{description || '暂无说明'}</p>
        {phrases.length > 0 && (
          <>
            <h3>你可以这样说</h3>
            <ul className={detail.sayings}>
              {phrases.map((phrase) => (
                <li key={phrase}>「{phrase}」</li>
              ))}
            </ul>
          </>
        )}
        {source === 'user' && <UserSkillPackage skill={skill} />}
      </div>
      <aside className={detail.side}>
        {source === 'user' ? (
          <UserSkillActions key={skill.id} skill={skill} onClose={onClose} copy={copy}>
            {origin}
          </UserSkillActions>
        ) : (
          <>
            <Button
              tone="primary"
              disabled={isMissing || isBusy}
              isBusy={isBusy}
              onClick={() => act(onUse)}
            >
              {isMissing ? '安装后可用' : '在对话中使用'}
            </Button>
            {copy}
            {origin}
          </>
        )}
        {source === 'system' && <OfficialSkillActions skill={skill} />}
        {source === 'community' && <CommunitySkillActions key={skill.id} skill={skill} />}
      </aside>
    </Dialog>
  );
}
