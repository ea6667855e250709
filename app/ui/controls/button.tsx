import './button.css';
import './icon-button.css';
import type { ComponentProps } from 'preact';
import { classes } from './classes.ts';
import { Icon } from './icon.tsx';
import type { IconName } from './icon-names.ts';
import { Spinner } from './spinner.tsx';

export type PlainButtonProps = Omit<ComponentProps<'button'>, 'class' | 'size' | 'icon' | 'label'> & { class?: string };

interface ButtonProps extends PlainButtonProps {
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger-fill';
  /** In forms, in dialogs and beside a field. */
  large?: boolean;
  /** Red words on a secondary or ghost button; the filled red one only confirms. */
  danger?: boolean;
  icon?: IconName;
  busy?: boolean;
}

export function Button(props: ButtonProps) {
  const { variant = 'secondary', large, danger, icon, busy, class: extra, disabled, children, ...rest } = props;
  return (
    <button
      type="button"
      class={classes('button touch-target', variant, large && 'large', danger && 'danger', extra)}
      disabled={busy || disabled}
      aria-busy={busy || undefined}
      {...rest}
    >
      {icon && <Icon name={icon} size={16} />}
      {children}
      {busy && <Spinner size={14} />}
    </button>
  );
}

interface IconButtonProps extends PlainButtonProps {
  icon: IconName;
  label: string;
  size?: 'normal' | 'small';
  pressed?: boolean;
  busy?: boolean;
  iconSize?: number;
}

/** A child, such as a badge, is drawn over the icon. */
export function IconButton(props: IconButtonProps) {
  const { icon, label, size = 'normal', pressed, busy, disabled, iconSize, class: extra, children, ...rest } = props;
  return (
    <button
      type="button"
      class={classes('icon-button touch-target', size, pressed && 'selected', extra)}
      aria-label={label}
      aria-pressed={pressed}
      aria-busy={busy || undefined}
      disabled={busy || disabled}
      title={label}
      {...rest}
    >
      <Icon name={icon} size={iconSize ?? (size === 'small' ? 16 : 20)} />
      {busy && <Spinner size={16} />}
      {children}
    </button>
  );
}
