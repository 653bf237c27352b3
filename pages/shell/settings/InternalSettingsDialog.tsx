import { useState } from 'react';
import { EmailLoginSwitch } from '../../account/EmailLoginSwitch';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { SettingRow } from '../../kit/SettingRow';
import { Switch } from '../../kit/Toggle';
import { useHasOwnModel } from '../../stores/modelGatewayStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useDialogAnalytics } from '../../stores/useDialogAnalytics';
import { AgentInstructionsEditor } from './AgentInstructionsDialog';
import { LocalSkillsDialog } from './LocalSkillsDialog';
import { ModelGatewayDialog } from './ModelGatewayDialog';
import styles from './settings.module.css';
import { useGatewayForm } from './useGatewayForm';

/** Switches for what is still being tried, and the ways into the agent's workings. */
export function InternalSettingsDialog() {
  const settings = useSettingsStore();
  const { isInternalSettingsOpen: isOpen, setInternalSettingsOpen: setOpen } = settings;
  const [isGatewayOpen, setGatewayOpen] = useState(false);
  const [isInstructionsOpen, setInstructionsOpen] = useState(false);
  const [isSkillsOpen, setSkillsOpen] = useState(false);
  const gateway = useGatewayForm(isOpen, isGatewayOpen);
  const isCustom = useHasOwnModel();
  useDialogAnalytics('internal_settings', isOpen);
  return (
    <>
      <Dialog
        open={isOpen}
        onOpenChange={setOpen}
        title="内部设置"
        description="控制实验性工作流入口和内部功能开关。"
        width={560}
        footer={<Button onClick={() => setOpen(false)}>完成</Button>}
      >
        <div className={styles.rows}>
          <EmailLoginSwitch />
          <SettingRow
            label="模型调试通道"
            note={
              isCustom
                ? `自定义 · ${gateway.status?.model || '未配置模型'}`
                : '当前使用线上托管网关，可切换为自定义 OpenAI 兼容网关。'
            }
          >
            <Button isSmall onClick={() => setGatewayOpen(true)}>
              配置
            </Button>
          </SettingRow>
          <SettingRow label="图片生成" note="开放 image_generate，用于多模态输出。">
            <Switch
              label="开启图片生成"
              isOn={settings.imageGenerationEnabled}
              onChange={settings.setImageGenerationEnabled}
            />
          </SettingRow>
          <SettingRow
            label="项目总控"
            note="在右侧文件区显示「项目总控」面板，查看创作流程与作品数据。"
          >
            <Switch
              label="开启项目总控"
              isOn={settings.projectSiteEnabled}
              onChange={settings.setProjectSiteEnabled}
            />
          </SettingRow>
          <SettingRow
            label="模型选择"
            note={
              isCustom
                ? '自定义模式的模型由网关配置决定。'
                : '在对话输入区显示模型下拉框，便于单次发送前切换模型。'
            }
          >
            <Switch
              label="显示模型选择"
              isOn={settings.showComposerModelSelector && !isCustom}
              onChange={settings.setShowComposerModelSelector}
              disabled={isCustom}
            />
          </SettingRow>
          <SettingRow label="本地 Skills" note="选择当前项目用于读取本地 Skill 的文件夹。">
            <Button isSmall onClick={() => setSkillsOpen(true)}>
              打开
            </Button>
          </SettingRow>
          <SettingRow label="Codex AGENTS.md" note="为本机 Codex 配置补充指令。">
            <Button isSmall onClick={() => setInstructionsOpen(true)}>
              配置
            </Button>
          </SettingRow>
        </div>
      </Dialog>
      <ModelGatewayDialog open={isGatewayOpen} onOpenChange={setGatewayOpen} gateway={gateway} />
      <AgentInstructionsEditor open={isInstructionsOpen} onOpenChange={setInstructionsOpen} />
      <LocalSkillsDialog open={isSkillsOpen} onOpenChange={setSkillsOpen} />
    </>
  );
}
