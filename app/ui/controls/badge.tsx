import './badge.css';
import { classes } from './classes.ts';

interface BadgeProps {
  count: number | 'dot' | undefined;
  important?: boolean;
  /** Without one, the badge is hidden from assistive technology. */
  label?: string;
}

/** Counts what waits for the person; nothing at 0. */
export function Badge({ count = 0, important, label }: BadgeProps) {
  if (count !== 'dot' && !(Number.isFinite(count) && count >= 1)) return null;
  const meaning = label ? ({ role: 'img', 'aria-label': label } as const) : { 'aria-hidden': true };
  return (
    <span class={classes('badge', count === 'dot' && 'dot', important && 'important')} {...meaning}>
      {count !== 'dot' && (count >= 100 ? '99+' : Math.floor(count))}
    </span>
  );
}
