import { Slider } from '../../kit/Choice';
import { SettingRow } from '../../kit/SettingRow';
import styles from './settings.module.css';

export function SettingSliderRow({
  label,
  suffix = '',
  ...slider
}: Omit<Parameters<typeof Slider>[0], 'label'> & {
  readonly label: string;
  readonly suffix?: string;
}) {
  const { value } = slider;
  return (
    <SettingRow label={label}>
      <div className={styles.slider}>
        <Slider label={label} {...slider} />
        <span className="num muted">
          {Number.isInteger(value) ? value : value.toFixed(1)}
          {suffix}
        </span>
      </div>
    </SettingRow>
  );
}
