import './button.css';
import type { ComponentProps } from 'preact';
import { classes } from './classes.ts';
import { Icon } from './icon.tsx';
import type { IconName } from './icon-names.ts';
import { Spinner } from './spinner.tsx';

type PlainButtonProps = Omit<ComponentProps<'button'>, 'class' | 'size' | 'icon' | 'label'> & { class?: string };

interface ButtonProps extends PlainButtonProps {
  variant?: 'primary' | 'secondary' | 'ghost';
  icon?: IconName;
  busy?: boolean;
}

export function Button({ variant = 'secondary', icon, busy, class: extra, disabled, children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      class={classes('button', variant, extra)}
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
  iconSize?: number;
}

export function IconButton({
  icon,
  label,
  size = 'normal',
  pressed,
  iconSize,
  class: extra,
  ...rest
}: IconButtonProps) {
  return (
    <button
      type="button"
      class={classes('icon-button', size, pressed && 'selected', extra)}
      aria-label={label}
      aria-pressed={pressed}
      title={label}
      {...rest}
    >
      <Icon name={icon} size={iconSize ?? (size === 'small' ? 16 : 20)} />
    </button>
  );
}
