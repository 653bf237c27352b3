import type { ReactNode } from 'react';
import { Slider } from '../../kit/Choice';
import styles from './settings.module.css';

/** One setting: what it is on the left, its control on the right. */
export function SettingRow({
  label,
  note,
  children,
}: {
  readonly label: ReactNode;
  readonly note?: ReactNode;
  readonly children?: ReactNode;
}) {
  return (
    <div className="setting-row">
      <div className={styles.what}>
        <p>{label}</p>
        {note && <p className={styles.note}>{note}</p>}
      </div>
      {children}
    </div>
  );
}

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
