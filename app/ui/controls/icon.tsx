import './icon.css';
import { classes } from './classes.ts';
import { type IconName, iconNames } from './icon-names.ts';

interface IconProps {
  name: IconName;
  size?: number;
  class?: string;
  /** Without one, the icon is hidden from assistive technology. */
  title?: string;
}

export function Icon({ name, size = 18, class: extra, title }: IconProps) {
  const style = { '--icon': `url(/icons/${name}.svg)`, width: `${size}px`, height: `${size}px` };
  const meaning = title ? ({ role: 'img', 'aria-label': title, title } as const) : { 'aria-hidden': true };
  return <span class={classes('icon', extra)} style={style} {...meaning} />;
}

/** Keeps every icon loaded: some are first needed when the runtime that serves them is gone. */
export function IconStock() {
  return (
    <div class="icon-stock">
      {iconNames.map((name) => (
        <Icon key={name} name={name} />
      ))}
    </div>
  );
}
