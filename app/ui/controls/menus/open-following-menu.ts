import { openContextMenu } from './context-menu.ts';
import type { MenuSection } from './menu-sections.ts';

/** Opens a menu in the place of the one whose item was just chosen, also when that was done by keys. */
export function openFollowingMenu(sections: readonly MenuSection[]): void {
  // The chosen menu has given the focus back, and leaves the page with the next render.
  const { left = 0, top = 0 } = document.querySelector('.popover.menu')?.getBoundingClientRect() ?? {};
  const opener = document.activeElement instanceof HTMLElement ? document.activeElement : null;
  setTimeout(() => openContextMenu(left, top, sections, null, opener));
}
