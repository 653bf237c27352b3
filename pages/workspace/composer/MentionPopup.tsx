import { useEffect, useRef } from 'react';
import { classes } from '../../kit/classes';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';
import style from './Composer.module.css';
import {
  type ComposerMenuItem,
  ENTER,
  groupLabels,
  type ReferenceScope,
  referenceScopes,
} from './popupItems';

/** A press here must leave focus and caret in the field. */
const keepFocus = (event: React.MouseEvent) => event.preventDefault();

function ItemIcon({ icon }: Pick<ComposerMenuItem, 'icon'>) {
  return 'path' in icon ? <FileKindIcon kind={icon.kind} path={icon.path} /> : <Icon of={icon} />;
}

function PopupRow({
  item,
  isSelected,
  onPoint,
  onChoose,
}: {
  readonly item: ComposerMenuItem;
  readonly isSelected: boolean;
  readonly onPoint: () => void;
  readonly onChoose: () => void;
}) {
  const row = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (isSelected) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);
  const { group, label, description, endLabel, icon } = item;
  // Enter chooses only the row that is marked.
  const isEndShown = endLabel !== undefined && (isSelected || endLabel !== ENTER);
  return (
    <button
      ref={row}
      type="button"
      role="option"
      aria-selected={isSelected}
      className="menu-item"
      data-highlighted={isSelected ? '' : undefined}
      tabIndex={-1}
      onPointerMove={onPoint}
      onClick={onChoose}
    >
      <ItemIcon icon={icon} />
      {group === 'file' ? (
        <>
          <span className="cut">{label}</span>
          <span className={classes('cut', 'faint', style.hint)}>{description}</span>
        </>
      ) : (
        <span className="cut">
          {label}
          {description && <small className="cut">{description}</small>}
        </span>
      )}
      {isEndShown && <span className="end">{endLabel}</span>}
    </button>
  );
}

export interface MentionPopupProps {
  readonly items: readonly ComposerMenuItem[];
  readonly selectedIndex: number;
  /** Only the popup of "@" has scopes. */
  readonly scope?: ReferenceScope;
  readonly onScope: (scope: ReferenceScope) => void;
  readonly onPoint: (index: number) => void;
  readonly onChoose: (item: ComposerMenuItem) => void;
}

/** What the word before the caret can become, above the composer. */
export function MentionPopup({
  items,
  selectedIndex,
  scope,
  onScope,
  onPoint,
  onChoose,
}: MentionPopupProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the press is only kept from the field.
    <div className={`menu ${style.popup}`} onMouseDown={keepFocus}>
      {/* The focus stays in the field: nothing else tells which row Enter takes. */}
      <p className="sr" role="status">
        {items[selectedIndex]?.label ?? '没有匹配项'}
      </p>
      {scope && (
        <div className={`apart ${style.popupHead}`}>
          <span className="segmented" role="tablist">
            {referenceScopes.map(({ value, label }) => (
              <button
                type="button"
                role="tab"
                key={value}
                tabIndex={-1}
                aria-selected={value === scope}
                onClick={() => onScope(value)}
              >
                {label}
              </button>
            ))}
          </span>
          <span className="faint">Tab 切换</span>
        </div>
      )}
      <div role="listbox" aria-label={scope ? '引用' : '命令与 Skill'}>
        {items.length === 0 && <p className="menu-label">没有匹配项</p>}
        {items.map((item, index) => (
          <div key={item.key} role="presentation">
            {item.group !== items[index - 1]?.group && (
              <div className="menu-label">{groupLabels[item.group]}</div>
            )}
            <PopupRow
              item={item}
              isSelected={index === selectedIndex}
              onPoint={() => index !== selectedIndex && onPoint(index)}
              onChoose={() => onChoose(item)}
            />
          </div>
        ))}
      </div>
    </div>
  );
}
