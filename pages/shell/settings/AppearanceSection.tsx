import { Check, Monitor, Moon, Sun } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import type { CSSProperties } from 'react';
import { Segmented } from '../../kit/Choice';
import { Icon } from '../../kit/Icon';
import { SettingRow } from '../../kit/SettingRow';
import { type AppSettings, useSettingsStore } from '../../stores/settingsStore';

const modes = [
  { value: 'system', label: '跟随系统', icon: Monitor },
  { value: 'light', label: '浅色', icon: Sun },
  { value: 'dark', label: '深色', icon: Moon },
] as const;

const densities = [
  { value: 'comfortable', label: '舒展' },
  { value: 'compact', label: '紧凑' },
] as const;

const accents: readonly (readonly [AppSettings['accentColor'], string])[] = [
  ['orange', '暖橙'],
  ['amber', '琥珀'],
  ['rose', '玫红'],
  ['graphite', '石墨'],
];

export function AppearanceSection() {
  const settings = useSettingsStore();
  return (
    <>
      <SettingRow label="颜色模式">
        <Segmented
          label="颜色模式"
          value={settings.appearanceMode}
          onChange={settings.setAppearanceMode}
          options={modes}
        />
      </SettingRow>
      <SettingRow label="强调色">
        <RadioGroup.Root
          className="swatches"
          aria-label="强调色"
          orientation="horizontal"
          value={settings.accentColor}
          onValueChange={(value) => {
            const accent = accents.find(([name]) => name === value);
            if (accent) settings.setAccentColor(accent[0]);
          }}
        >
          {accents.map(([name, label]) => (
            <RadioGroup.Item key={name} value={name} className="swatch">
              <i style={{ '--c': `var(--swatch-${name})` } as CSSProperties}>
                {name === settings.accentColor && <Icon of={Check} size={12} />}
              </i>
              {label}
            </RadioGroup.Item>
          ))}
        </RadioGroup.Root>
      </SettingRow>
      <SettingRow label="界面密度">
        <Segmented
          label="界面密度"
          value={settings.interfaceDensity}
          onChange={settings.setInterfaceDensity}
          options={densities}
        />
      </SettingRow>
    </>
  );
}
