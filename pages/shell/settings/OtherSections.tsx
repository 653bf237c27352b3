import type { AgentRuntimeStatus } from '../../../shared/records/agentRuntime';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { SettingRow } from '../../kit/SettingRow';
import { Switch } from '../../kit/Toggle';
import { useConversationStore } from '../../stores/conversationStore';
import { useModelGatewayStore } from '../../stores/modelGatewayStore';
import { modelDisplayName, useSettingsStore } from '../../stores/settingsStore';
import { useReading } from '../../stores/useReading';
import styles from './settings.module.css';
import { usePetSwitch } from './usePetSwitch';

const runtimeSources: Readonly<Record<string, string>> = {
  embedded: '内置',
  updated: '已更新',
  env: '开发环境',
};

/** The agent program under the workbench's own name. */
const runtimeDisplayName = (version = ''): string =>
  version.trim().replace(/\bOpenClaw\b/gi, 'Inkloom Runtime') || '版本未知';

export function runtimeSourceLabel(status: AgentRuntimeStatus | null): string {
  const selected = status?.selected;
  if (!selected) return '未连接 Inkloom 运行环境';
  const source = runtimeSources[selected.source] ?? '运行环境';
  return `${source} · ${runtimeDisplayName(selected.version)}`;
}

export function ModelSection() {
  const status = useConversationStore(({ runtimeStatus }) => runtimeStatus);
  const selectedModel = useSettingsStore((settings) => settings.selectedModel);
  const gateway = useModelGatewayStore((store) => store.status);
  return (
    <SettingRow label="Inkloom Agent">
      <div className={styles.value}>
        <p>{runtimeSourceLabel(status)}</p>
        <p className="setting-note">
          {gateway?.mode === 'custom'
            ? `自定义 · ${gateway.model}`
            : `${modelDisplayName(selectedModel)} · 登录后按算力使用`}
        </p>
      </div>
    </SettingRow>
  );
}

export function WorkflowSection() {
  const settings = useSettingsStore();
  const pet = usePetSwitch();
  return (
    <>
      <SettingRow label="桌宠">
        <Switch label="桌宠" {...pet} />
      </SettingRow>
      <SettingRow label="展示隐藏文件和目录">
        <Switch
          label="展示隐藏文件和目录"
          isOn={settings.showHiddenDirectories}
          onChange={settings.setShowHiddenDirectories}
        />
      </SettingRow>
      <SettingRow label="减少动效">
        <Switch label="减少动效" isOn={settings.reduceMotion} onChange={settings.setReduceMotion} />
      </SettingRow>
    </>
  );
}

export function StorageSection() {
  const { value: info } = useReading(bridge.getDataDirectory);
  return (
    <>
      <SettingRow
        label="当前数据目录"
        note={info?.source === 'install-drive' ? '与应用安装在同一磁盘' : '系统默认位置'}
      >
        <Button isSmall onClick={() => bridge.openDataDirectory().catch(() => {})}>
          打开目录
        </Button>
      </SettingRow>
      <p className={styles.path}>{info?.root ?? '读取中'}</p>
      <p className="setting-note">
        已有项目的文件位置不会改变，新建项目会存到上面这个目录。数据目录不能在这里修改，换目录需要迁移已有数据。
      </p>
    </>
  );
}
