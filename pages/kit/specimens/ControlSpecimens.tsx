import { Book, Check, Monitor, Moon, RefreshCw, Sun, X } from 'lucide-react';
import { useState } from 'react';
import { BrandAvatar } from '../BrandMark';
import { Button, type ButtonProps, IconButton } from '../Button';
import { Segmented, Select, Slider } from '../Choice';
import { Fold } from '../Fold';
import { Icon, Spinner } from '../Icon';
import { SearchField } from '../SearchField';
import { SettingRow } from '../SettingRow';
import { Tabs } from '../Tabs';
import { Checkbox, Switch } from '../Toggle';
import { Specimen } from './Specimen';
import styles from './specimens.module.css';

const tones: readonly (readonly [NonNullable<ButtonProps['tone']>, string, string])[] = [
  ['primary', '开始执行', '保存中'],
  ['plain', '重新应用', '正在上传…'],
  ['quiet', '换一批', '整理中'],
  ['danger', '删除', '删除'],
];

const states = [undefined, 'is-hover', 'is-active', 'is-focus'] as const;

function ButtonSpecimens() {
  return (
    <Specimen title="按钮" width={7}>
      <div className={styles.states}>
        {['默认', '悬停', '按下', '焦点', '不可用', '进行中'].map((state) => (
          <span key={state} className="fine">
            {state}
          </span>
        ))}
        {tones.flatMap(([tone, label, busyLabel]) => [
          ...states.map((state) => (
            <Button key={`${tone} ${state}`} tone={tone} className={state}>
              {label}
            </Button>
          )),
          <Button key={`${tone} disabled`} tone={tone} disabled>
            {label}
          </Button>,
          <Button key={`${tone} busy`} tone={tone} isBusy>
            {busyLabel}
          </Button>,
        ])}
        {states.map((state) => (
          <IconButton key={`icon ${state}`} icon={RefreshCw} title="刷新" className={state} />
        ))}
        <IconButton icon={RefreshCw} title="刷新" disabled />
        <IconButton icon={RefreshCw} title="刷新" isBusy />
      </div>
    </Specimen>
  );
}

function FieldSpecimens() {
  const [font, setFont] = useState('serif');
  const [words, setWords] = useState('');
  return (
    <Specimen title="输入" width={5}>
      <div className={styles.fields}>
        <input className="input" aria-label="昵称" placeholder="请输入昵称" />
        <input className="input" aria-label="已填写" defaultValue="苏荇" />
        <input className="input is-hover" aria-label="悬停" defaultValue="悬停" />
        <input className="input is-focus" aria-label="焦点" defaultValue="焦点" />
        <input className="input" aria-label="出错" aria-invalid="true" defaultValue="昵称太长" />
        <input className="input" aria-label="不可用" disabled defaultValue="不可用" />
        <SearchField label="搜索项目" value={words} onChange={setWords} clearTitle="清空搜索" />
        <Select
          label="稿件字体"
          value={font}
          onChange={setFont}
          options={[
            { value: 'serif', label: '宋体/衬线' },
            { value: 'mono', label: '等宽' },
          ]}
        />
        <div className={`form-row ${styles.whole}`}>
          <textarea
            className="textarea"
            aria-label="补充说明"
            defaultValue="例如：失败前执行了什么、期望结果是什么"
          />
          <div className="form-foot">
            <span className="form-error">昵称长度需为 1-24 个字符</span>
            <span className="num">18/1000</span>
          </div>
        </div>
      </div>
    </Specimen>
  );
}

function ChoiceSpecimens() {
  const [mode, setMode] = useState('light');
  const [tab, setTab] = useState('a');
  const [isOn, setIsOn] = useState(true);
  const [size, setSize] = useState(16);
  return (
    <Specimen title="选择" width={4}>
      <div className={styles.stack}>
        <Segmented
          label="颜色模式"
          value={mode}
          onChange={setMode}
          options={[
            { value: 'system', label: '跟随系统', icon: Monitor },
            { value: 'light', label: '浅色', icon: Sun },
            { value: 'dark', label: '深色', icon: Moon },
          ]}
        />
        <Tabs
          label="任务类型"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'a', label: '找灵感' },
            { value: 'b', label: '续写卡文' },
            { value: 'c', label: '拆爆款' },
            { value: 'd', label: '起章纲' },
          ]}
        />
        <div className={styles.wrap}>
          <Checkbox label="未选" isOn={false} onChange={setIsOn} />
          <Checkbox label="已选" isOn onChange={setIsOn} />
          <Checkbox label="不可选" isOn={false} disabled onChange={setIsOn} />
          <Switch label="关" isOn={!isOn} onChange={(next) => setIsOn(!next)} />
          <Switch label="开" isOn={isOn} onChange={setIsOn} />
          <Switch label="不可用" isOn disabled onChange={setIsOn} />
        </div>
        <div className="row-flex">
          <Slider label="字号" value={size} onChange={setSize} min={12} max={22} step={1} />
          <span className="num muted">{size}px</span>
        </div>
        <div>
          <Fold title="查看技能指令">
            <p className="muted">称呼按船上的辈分。</p>
          </Fold>
        </div>
      </div>
    </Specimen>
  );
}

function MarkSpecimens() {
  const tags = ['', 'accent', 'success', 'warning', 'danger', 'info'];
  const words = ['古风志怪', '待确认', '已完成', '未完成', '失败', '新增'];
  return (
    <Specimen title="标记" width={4}>
      <div className={styles.stack}>
        <div className={styles.wrap}>
          {words.map((word, index) => (
            <span key={word} className={`tag tag-${tags[index]}`}>
              {word}
            </span>
          ))}
        </div>
        <div className={styles.wrap}>
          <span className="badge">3</span>
          <span className="badge badge-accent">99+</span>
          <i className="dot" />
          <span className="kbd">⌘K</span>
          <span className="kbd">ESC</span>
          <button type="button" className="pill">
            更新
          </button>
          <span className="add">+18</span>
          <span className="del">−23</span>
        </div>
        <div className={styles.wrap}>
          <span className="avatar">苏</span>
          <span className="avatar avatar-40">苏</span>
          <BrandAvatar />
          <span className="chip">
            12-卖伞人.md<span className="faint num">L18-L21</span>
            <IconButton icon={X} iconSize={12} title="移除引用" />
          </span>
        </div>
      </div>
    </Specimen>
  );
}

function RowSpecimens() {
  const rows = [
    ['默认', '', '12 分'],
    ['悬停', 'is-hover', '2 小时'],
    ['焦点', 'is-focus', '3 天'],
  ] as const;
  return (
    <Specimen title="行" width={4}>
      {rows.map(([name, state, time]) => (
        <button key={name} type="button" className={`side-row ${state}`}>
          <Icon of={Book} />
          <span className="grow">{name}</span>
          <span className="time">{time}</span>
        </button>
      ))}
      <button type="button" className="side-row" aria-current="true">
        <Icon of={Book} />
        <span className="grow">当前</span>
        <span className="time">
          <Spinner label="运行中" />
        </span>
      </button>
    </Specimen>
  );
}

function SettingSpecimens() {
  const [density, setDensity] = useState('comfortable');
  const [isCalm, setIsCalm] = useState(false);
  return (
    <Specimen title="设置行" width={5}>
      <SettingRow label="界面密度" note="只改变间距和控件高度。">
        <Segmented
          label="界面密度"
          value={density}
          onChange={setDensity}
          options={[
            { value: 'comfortable', label: '舒展' },
            { value: 'compact', label: '紧凑' },
          ]}
        />
      </SettingRow>
      <SettingRow label="减少动效">
        <Switch label="减少动效" isOn={isCalm} onChange={setIsCalm} />
      </SettingRow>
      <SettingRow label="已完成">
        <Icon of={Check} label="已完成" />
      </SettingRow>
    </Specimen>
  );
}

export function ControlSpecimens() {
  return (
    <>
      <ButtonSpecimens />
      <FieldSpecimens />
      <ChoiceSpecimens />
      <MarkSpecimens />
      <RowSpecimens />
      <SettingSpecimens />
    </>
  );
}
