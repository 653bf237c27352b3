import { TriangleAlert } from 'lucide-react';
import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import { Fold } from '../../kit/Fold';
import { Icon } from '../../kit/Icon';
import style from './userSkills.module.css';

const warningTitles: Partial<Record<SkillPackageInspection['availability'], string>> = {
  'needs-setup': '需配置依赖',
  incompatible: '当前平台不兼容',
};

/** What a skill's package holds, and what its author should know of it. */
export function UserSkillPreviewDetails({ found }: { readonly found: SkillPackageInspection }) {
  const { availability, warnings, files, text } = found;
  return (
    <>
      {warnings.length > 0 && (
        <div className="notice notice-warning">
          <Icon of={TriangleAlert} />
          <div>
            <b>{warningTitles[availability] ?? '兼容提示'}</b>
            <ul>
              {warnings.map((warning) => (
                <li key={warning}>{warning}</li>
              ))}
            </ul>
          </div>
        </div>
      )}
      <Fold title={`文件列表（${files.length}）`}>
        <ul className={style.paths}>
          {files.map(({ path }) => (
            <li key={path}>{path}</li>
          ))}
        </ul>
      </Fold>
      <Fold title="查看技能指令">
        <pre className={style.text}>{text}</pre>
      </Fold>
    </>
  );
}
