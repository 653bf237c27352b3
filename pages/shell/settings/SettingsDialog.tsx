import {
  CircleArrowUp,
  Cpu,
  HardDrive,
  type LucideIcon,
  Palette,
  SlidersHorizontal,
  Type,
} from 'lucide-react';
import { Tabs } from 'radix-ui';
import { type ComponentType, useState } from 'react';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import { useSettingsStore } from '../../stores/settingsStore';
import { useDialogAnalytics } from '../../stores/useDialogAnalytics';
import { AppearanceSection } from './AppearanceSection';
import { FontsSection } from './FontsSection';
import { ModelSection, StorageSection, WorkflowSection } from './OtherSections';
import styles from './settings.module.css';
import { UpdatesSection } from './UpdatesSection';

interface SettingsSection {
  readonly id: string;
  readonly title: string;
  readonly description: string;
  readonly icon: LucideIcon;
  readonly Rows: ComponentType;
}

const settingsSections: readonly SettingsSection[] = [
  {
    id: 'appearance',
    title: '界面外观',
    description: '颜色模式、强调色和界面密度。',
    icon: Palette,
    Rows: AppearanceSection,
  },
  {
    id: 'fonts',
    title: '字体设置',
    description: '界面和稿件编辑器的字体。',
    icon: Type,
    Rows: FontsSection,
  },
  {
    id: 'model',
    title: '模型设置',
    description: 'Inkloom Agent 运行状态。',
    icon: Cpu,
    Rows: ModelSection,
  },
  {
    id: 'workflow',
    title: '其他设置',
    description: '桌宠、文件展示和动效偏好。',
    icon: SlidersHorizontal,
    Rows: WorkflowSection,
  },
  {
    id: 'storage',
    title: '数据目录',
    description: '项目数据的存放位置。',
    icon: HardDrive,
    Rows: StorageSection,
  },
  {
    id: 'updates',
    title: '应用更新',
    description: '桌面版本检查和安装。',
    icon: CircleArrowUp,
    Rows: UpdatesSection,
  },
];

/** The author's own settings. It opens on its first section each time. */
export function SettingsDialog() {
  const isOpen = useSettingsStore(({ isSettingsPanelOpen }) => isSettingsPanelOpen);
  const setOpen = useSettingsStore((settings) => settings.setSettingsPanelOpen);
  const resetSettings = useSettingsStore((settings) => settings.resetSettings);
  useDialogAnalytics('settings', isOpen);
  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      title="设置"
      width={760}
      className={styles.dialog}
      footer={
        <>
          <Button tone="quiet" className={styles.start} onClick={resetSettings}>
            恢复默认
          </Button>
          <Button onClick={() => setOpen(false)}>完成</Button>
        </>
      }
    >
      <Sections />
    </Dialog>
  );
}

function Sections() {
  const [section, setSection] = useState('appearance');
  return (
    <Tabs.Root
      className={styles.sections}
      orientation="vertical"
      value={section}
      onValueChange={setSection}
    >
      <Tabs.List className={styles.list} aria-label="设置分类">
        {settingsSections.map(({ id, title, icon }) => (
          <Tabs.Trigger key={id} value={id} className="side-row">
            <Icon of={icon} />
            {title}
          </Tabs.Trigger>
        ))}
      </Tabs.List>
      {settingsSections.map(({ id, title, description, Rows }) => (
        <Tabs.Content key={id} value={id} className={styles.section}>
          <h3>{title}</h3>
          <p className={styles.description}>{description}</p>
          <Rows />
        </Tabs.Content>
      ))}
    </Tabs.Root>
  );
}
