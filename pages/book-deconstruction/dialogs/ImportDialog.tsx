import { useState } from 'react';
import { baseName } from '../../../shared/paths';
import { projectCapabilities } from '../../cloud/cloudIds';
import { Button } from '../../kit/Button';
import { Select } from '../../kit/Choice';
import { Dialog } from '../../kit/Dialog';
import { FormError } from '../../kit/FormError';
import { Checkbox } from '../../kit/Toggle';
import { useConversationStore } from '../../stores/conversationStore';
import { useOneAction } from '../../stores/useOneAction';
import { filesOfVersion, recordVersionDir } from '../model/artifacts';
import { sortedGroups } from '../model/outcomeTexts';
import type { DeconstructionRecord } from '../model/records';
import { importIntoProject } from '../state/resultActions';
import { useParts } from '../state/workbench';
import style from './dialogs.module.css';

/** Takes results over into one of the author's works. */
export function ImportDialog({
  record,
  projectId,
  onClose,
}: {
  readonly record: DeconstructionRecord;
  /** The work that is offered first. */
  readonly projectId: string;
  readonly onClose: () => void;
}) {
  const projects = useConversationStore((state) => state.projects).filter(
    ({ id }) => projectCapabilities(id).localExecution,
  );
  const { ledger, files } = useParts('ledger', 'files');
  const [wanted, setWanted] = useState(projectId);
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const { isBusy, error, act } = useOneAction();
  const paths = filesOfVersion(files ?? [], recordVersionDir(record.id, ledger)).map(
    ({ path }) => path,
  );
  const target = projects.find(({ id }) => id === wanted) ?? projects[0];
  const isAll = chosen.length === paths.length;
  const { bookTitle, volumeLabels, scope } = record;

  const without = (left: readonly string[]) => chosen.filter((path) => !left.includes(path));
  const withAlso = (added: readonly string[]) => [...new Set([...chosen, ...added])];
  const confirm = () =>
    target &&
    act(() => importIntoProject(record, target.id, chosen), '导入失败，目标项目未做任何改动。');

  return (
    <Dialog
      open
      onOpenChange={onClose}
      isBlocking={isBusy}
      width={560}
      className="dialog-tall"
      badge={<small className={style.eyebrow}>从参考书取用</small>}
      title="导入写作项目"
      footer={
        <>
          <span className={`grow fine ${style.foot}`}>
            {isBusy
              ? '正在复制文件，请稍候'
              : `来源：${bookTitle} · 覆盖资产 ${volumeLabels.join('、')} · 第 ${scope.start}–${scope.end} 章`}
          </span>
          <Button
            tone="primary"
            disabled={!target || chosen.length === 0 || isBusy}
            isBusy={isBusy}
            onClick={confirm}
          >
            {isBusy ? '正在导入…' : '导入所选'}
          </Button>
        </>
      }
    >
      <div className="form-row">
        <span className="form-label">目标写作项目</span>
        <Select
          label="目标写作项目"
          value={target?.id ?? ''}
          onChange={setWanted}
          options={projects.map(({ id, name }) => ({ value: id, label: name }))}
        />
      </div>
      <p className={style.count}>
        <span>
          选择拆书文件{' '}
          <b className="num">
            {chosen.length}/{paths.length}
          </b>
        </span>
        <button type="button" className="more" onClick={() => setChosen(isAll ? [] : paths)}>
          {isAll ? '取消全选' : '全选文件'}
        </button>
      </p>
      {paths.length === 0 && <p className="section-none">这次拆解还没有成品文件，暂时不能导入。</p>}
      <div className={style.files}>
        {sortedGroups(paths).map((group) => {
          const isWhole = group.files.every((path) => chosen.includes(path));
          return (
            <section key={group.name}>
              <h3>
                {group.name}
                <button
                  type="button"
                  className="more"
                  aria-pressed={isWhole}
                  aria-label={`${group.name} · ${isWhole ? '取消本组' : '选择本组'}`}
                  onClick={() => setChosen(isWhole ? without(group.files) : withAlso(group.files))}
                >
                  {isWhole ? '取消本组' : '选择本组'}
                </button>
              </h3>
              <ul>
                {group.files.map((path) => (
                  <li key={path}>
                    {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is a button inside. */}
                    <label className="row-flex" title={path}>
                      <Checkbox
                        isOn={chosen.includes(path)}
                        label={path}
                        onChange={(isOn) => setChosen(isOn ? withAlso([path]) : without([path]))}
                      />
                      <span className="cut">{baseName(path)}</span>
                    </label>
                  </li>
                ))}
              </ul>
            </section>
          );
        })}
      </div>
      <p className={style.note}>
        将复制到：{target?.name ?? '写作项目'} / 拆书参考 / {bookTitle} / 本次导入快照。
      </p>
      <FormError>{error}</FormError>
    </Dialog>
  );
}
