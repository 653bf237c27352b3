import { Select } from '../../kit/Choice';
import { SettingRow } from '../../kit/SettingRow';
import { useSettingsStore } from '../../stores/settingsStore';
import { SettingSliderRow } from './SettingSliderRow';
import styles from './settings.module.css';

const appFonts = [
  { value: 'geist', label: 'Geist' },
  { value: 'system', label: '系统字体' },
  { value: 'serif', label: '衬线字体' },
] as const;

const editorFonts = [
  { value: 'serif', label: '宋体/衬线' },
  { value: 'sans', label: '系统字体' },
  { value: 'mono', label: '等宽' },
] as const;

const labelOf = (options: readonly { value: string; label: string }[], value: string) =>
  options.find((option) => option.value === value)?.label;

export function FontsSection() {
  const settings = useSettingsStore();
  return (
    <>
      <SettingRow label="界面字体">
        <Select
          className={styles.select}
          label="界面字体"
          value={settings.appFont}
          onChange={settings.setAppFont}
          options={appFonts}
        />
      </SettingRow>
      <SettingRow label="稿件字体">
        <Select
          className={styles.select}
          label="稿件字体"
          value={settings.editorFont}
          onChange={settings.setEditorFont}
          options={editorFonts}
        />
      </SettingRow>
      <SettingSliderRow
        label="稿件字号"
        value={settings.editorFontSize}
        onChange={settings.setEditorFontSize}
        min={12}
        max={22}
        step={1}
        suffix="px"
      />
      <SettingSliderRow
        label="稿件行高"
        value={settings.editorLineHeight}
        onChange={settings.setEditorLineHeight}
        min={1}
        max={2.4}
        step={0.1}
      />
      <FontPreview />
    </>
  );
}

/** Both fonts at work, as the document's own variables set them. */
function FontPreview() {
  const { appFont, editorFont } = useSettingsStore();
  return (
    <section className={styles.preview} aria-label="字体预览">
      <p className="setting-note">
        字体预览 {labelOf(appFonts, appFont)} / {labelOf(editorFonts, editorFont)}
      </p>
      <div className={`card card-pad ${styles.sample}`}>
        <p className="setting-note">界面文字</p>
        <p>Inkloom 正在准备对话灵感</p>
        <p className="muted">菜单、按钮、提示和状态信息会使用这组字体。</p>
        <p className={styles.chips}>
          <span className="tag">新会话</span>
          <span className="tag">检查更新</span>
        </p>
      </div>
      <div className={`card card-pad ${styles.sample}`}>
        <p className="setting-note">稿件文字</p>
        <div className={styles.manuscript}>
          <h4>第一章：新的工作空间</h4>
          <p>
            雾是从芦苇根上长出来的。起先只没过脚踝，等灯芯捻到第三遍，对岸就只剩一截屋脊。渡口的灯还亮着，没有人来。
          </p>
        </div>
      </div>
    </section>
  );
}
