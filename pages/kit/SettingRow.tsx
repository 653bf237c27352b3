import type { ReactNode } from 'react';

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
      <div className="setting-what">
        <p>{label}</p>
        {note && <p className="setting-note">{note}</p>}
      </div>
      {children}
    </div>
  );
}
