import './menu-head.css';
import type { ComponentChildren } from 'preact';

/** Says above a menu's items what they belong to. */
export function MenuHead({ lead, title, text }: { lead?: ComponentChildren; title: string; text: string }) {
  return (
    <div class="menu-head">
      {lead}
      <span class="grow">
        <b class="ellipsis">{title}</b>
        <small class="ellipsis">{text}</small>
      </span>
    </div>
  );
}
