import './list-heading.css';
import './list-row.css';
import type { ComponentChildren } from 'preact';
import type { PlainButtonProps } from '../button.tsx';
import { classes } from '../classes.ts';
import { Icon } from '../icon.tsx';
import type { IconName } from '../icon-names.ts';

interface ListRowProps extends PlainButtonProps {
  label: ComponentChildren;
  hint?: ComponentChildren;
  icon?: IconName;
  /** Stands in the icon's place: an avatar, a dot. */
  lead?: ComponentChildren;
  /** The row whose page is open. */
  current?: boolean;
}

/** A thing to open. Children stand at its end: a badge, a count, a time. */
export function ListRow({ label, hint, icon, lead, current, class: extra, children, ...rest }: ListRowProps) {
  return (
    <button type="button" class={classes('list-row', extra)} aria-current={current ? 'page' : undefined} {...rest}>
      {lead ?? (icon && <Icon name={icon} />)}
      <span class="grow">
        {hint ? <b class="ellipsis">{label}</b> : <span class="ellipsis">{label}</span>}
        {hint && <small class="ellipsis">{hint}</small>}
      </span>
      {children}
    </button>
  );
}

export function ListHeading({ children }: { children: ComponentChildren }) {
  return <h2 class="list-heading">{children}</h2>;
}
