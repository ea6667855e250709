import type { ComponentChildren } from 'preact';
import type { IconName } from '../icon-names.ts';

export interface MenuItem {
  label: string;
  description?: string;
  icon?: IconName;
  /** Stands in the icon's place. */
  lead?: ComponentChildren;
  /** At the row's end, where it takes its width from the label: a shortcut for instance. What people word is a description. */
  hint?: string;
  /** When present, the item is a checkbox. */
  checked?: boolean;
  danger?: boolean;
  disabled?: boolean;
  onSelect(): unknown;
  /** A second button at the row's end, which opens a further menu. */
  more?: { label: string; icon?: IconName; onSelect(): unknown };
}

export interface MenuSection {
  title?: string;
  /** Its title is an item, which shows the others. For choices that are seldom wanted. */
  folded?: true;
  items: MenuItem[];
}

/** The items whose conditions hold. */
export function sectionOf<Item extends MenuItem = MenuItem>(items: readonly (Item | false | undefined)[]) {
  return { items: items.flatMap((item) => item || []) };
}
