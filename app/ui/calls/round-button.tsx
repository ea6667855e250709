import './round-button.css';
import type { PlainButtonProps } from '../controls/button.tsx';
import { classes } from '../controls/classes.ts';
import { Icon } from '../controls/icon.tsx';
import type { IconName } from '../controls/icon-names.ts';
import { compactLayout } from '../foundation/layout.ts';

interface RoundButtonProps extends PlainButtonProps {
  icon: IconName;
  /** The word below the disc. */
  caption: string;
  kind?: 'take' | 'end';
}

export function RoundButton({ icon, caption, kind, class: extra, ...rest }: RoundButtonProps) {
  return (
    <button type="button" class={classes('round-button', kind, extra)} {...rest}>
      <span>
        <Icon name={icon} size={compactLayout.value ? 26 : 20} />
      </span>
      {caption}
    </button>
  );
}
