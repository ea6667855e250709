import './chip.css';
import type { ComponentChildren } from 'preact';
import { IconButton, type PlainButtonProps } from './button.tsx';
import { classes } from './classes.ts';
import { Icon } from './icon.tsx';
import type { IconName } from './icon-names.ts';
import type { Tone } from './tone.ts';

interface ChipLook {
  icon?: IconName;
  tone?: Tone;
}

export function Chip({
  icon,
  tone = 'default',
  caret,
  class: extra,
  children,
  ...rest
}: ChipLook & PlainButtonProps & { caret?: boolean }) {
  return (
    <button type="button" class={classes('chip touch-target', `tone-${tone}`, extra)} {...rest}>
      {icon && <Icon name={icon} size={15} />}
      <span class="ellipsis">{children}</span>
      {caret && <Icon name="caret-down" size={12} />}
    </button>
  );
}

interface RemovableChipProps extends ChipLook {
  disabled?: boolean;
  removeLabel: string;
  onRemove(): void;
  children: ComponentChildren;
}

export function RemovableChip({
  icon,
  tone = 'default',
  disabled,
  removeLabel,
  onRemove,
  children,
}: RemovableChipProps) {
  return (
    <span class={`chip tone-${tone}`}>
      {icon && <Icon name={icon} size={15} />}
      <span class="ellipsis">{children}</span>
      <IconButton icon="x" iconSize={12} size="small" label={removeLabel} disabled={disabled} onClick={onRemove} />
    </span>
  );
}
