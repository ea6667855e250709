import './icon.css';
import { classes } from './classes.ts';
import type { IconName } from './icon-names.ts';

interface IconProps {
  name: IconName;
  size?: number;
  class?: string;
  /** Without one, the icon is hidden from assistive technology. */
  title?: string;
}

export function Icon({ name, size = 18, class: extra, title }: IconProps) {
  const style = { width: `${size}px`, height: `${size}px` };
  const meaning = title ? ({ role: 'img', 'aria-label': title, title } as const) : { 'aria-hidden': true };
  return <span class={classes('icon', extra)} data-icon={name} style={style} {...meaning} />;
}
