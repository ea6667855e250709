import './settings-row.css';
import type { ComponentChildren } from 'preact';
import { classes } from '../classes.ts';
import { Icon } from '../icon.tsx';
import type { IconName } from '../icon-names.ts';
import type { MenuSection } from '../menus/menu-sections.ts';
import { useContextMenu } from '../menus/use-context-menu.ts';

interface SettingsRowProps {
  label: ComponentChildren;
  icon?: IconName;
  /** `Tag`s after the label. */
  tags?: ComponentChildren;
  hint?: ComponentChildren;
  /** Keeps room for one or two lines of hint, so that a hint that comes and goes moves nothing. */
  reserve?: boolean | 2;
  /** The control goes under the text. */
  stack?: boolean;
  /** An editor or details under text and control. */
  below?: ComponentChildren;
  /** Draws the row inactive; its control is disabled by the caller. */
  disabled?: boolean;
  class?: string;
  menu?(): MenuSection[];
  children?: ComponentChildren;
}

export function SettingsRow(props: SettingsRowProps) {
  const { label, icon, tags, hint, reserve, stack, below, disabled, class: extra, menu, children } = props;
  const menuHandlers = useContextMenu(() => menu?.() ?? []);
  return (
    <div
      class={classes('setting', disabled && 'inactive', extra)}
      title={reserve && typeof hint === 'string' ? hint : undefined}
      {...(menu && menuHandlers)}
    >
      {icon && (
        <span class="tile">
          <Icon name={icon} />
        </span>
      )}
      <div class="text">
        <div class="line wrap">
          <b>{label}</b>
          {tags}
        </div>
        {(hint || reserve) && <small style={{ '--reserve': Number(reserve ?? 0) }}>{hint}</small>}
      </div>
      {children && <div class={stack ? 'below' : 'control'}>{children}</div>}
      {below && <div class="below">{below}</div>}
    </div>
  );
}
