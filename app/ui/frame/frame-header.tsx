import './frame-header.css';
import type { ComponentChildren } from 'preact';
import { IconButton } from '../controls/button.tsx';
import { classes } from '../controls/classes.ts';
import type { IconName } from '../controls/icon-names.ts';

export interface HeaderCell {
  id: string;
  icon: IconName;
  label: string;
  onClick(): void;
}

export interface HeaderProps {
  zone?: 'main' | 'side' | 'phone';
  title?: ComponentChildren;
  lead?: HeaderCell;
}

/** The header that every pane starts with. */
export function FrameHeader({ zone = 'main', title, lead }: HeaderProps) {
  return (
    <header class={classes('frame-header', `zone-${zone}`, lead && 'has-lead')} data-zone={zone}>
      {lead && (
        <IconButton
          class="frame-header-button"
          data-cell={lead.id}
          icon={lead.icon}
          label={lead.label}
          onClick={lead.onClick}
        />
      )}
      {typeof title === 'string' ? <h2 class="ellipsis">{title}</h2> : title}
    </header>
  );
}

export function backButton(onClick: () => void): HeaderCell {
  return { id: 'back', icon: 'arrow-left', label: 'Back', onClick };
}
