import type { SkillRecord } from '../../shared/records/skill';
import { classes } from '../kit/classes';
import { PageTitle } from '../kit/PageTitle';
import { useConversationStore } from '../stores/conversationStore';
import { SkillMakers } from './SkillMakers';
import { SkillTile } from './SkillMark';
import style from './skills.module.css';
import { SOURCE_LABELS, skillIdentity, skillStatusLabel, skillSummary } from './skillTexts';

const isOwn = ({ hidden, source }: SkillRecord) =>
  !hidden && (source === 'user' || source === 'local');

/** The skills that the author brought along, had written or keeps in a folder. */
export function MySkills({
  onImport,
  onOpen,
}: {
  readonly onImport: () => void;
  readonly onOpen: (identity: string) => void;
}) {
  const skills = useConversationStore((store) => store.skills).filter(isOwn);
  return (
    <>
      <PageTitle title="我的技能" telling="导入、创建或本地目录里的技能。">
        <SkillMakers onImport={onImport} />
      </PageTitle>
      <div className={style.rows}>
        {skills.map((skill) => {
          const status = skillStatusLabel(skill);
          return (
            <button
              key={skillIdentity(skill)}
              type="button"
              className={style.row}
              onClick={() => onOpen(skillIdentity(skill))}
            >
              <SkillTile skill={skill} />
              <span className="grow">
                <b>
                  {skill.name}
                  <span className="tag">{SOURCE_LABELS[skill.source]}</span>
                </b>
                <small className="cut">{skillSummary(skill)}</small>
              </span>
              <span className={classes(status ? 'is-warning' : 'faint')}>{status ?? '可用'}</span>
            </button>
          );
        })}
      </div>
      {skills.length === 0 && (
        <div className="empty page-empty">
          <p>
            <b>还没有自己的技能</b>导入已有技能，或通过对话创建一个。
          </p>
          <div className={`row-flex ${style.acts}`}>
            <SkillMakers onImport={onImport} />
          </div>
        </div>
      )}
    </>
  );
}
