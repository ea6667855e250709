import { signal } from '@preact/signals';
import { registerLayer } from '../layers/layers.ts';
import type { MenuSection } from './menu-sections.ts';

interface ContextMenuState {
  x: number;
  y: number;
  sections: MenuSection[];
  /** The dialog that the menu has to stand in. */
  host?: HTMLElement | null;
  /** Gets the focus back. */
  opener?: HTMLElement | null;
}

export const contextMenuState = signal<ContextMenuState | undefined>(undefined);

registerLayer({ open: () => contextMenuState.peek() !== undefined, close: closeContextMenu });

/** A menu without items does not open. */
export function openContextMenu(
  x: number,
  y: number,
  sections: readonly MenuSection[],
  host?: HTMLElement | null,
  opener?: HTMLElement | null,
): void {
  const filled = sections.filter(({ items }) => items.length > 0);
  if (filled.length > 0) contextMenuState.value = { x, y, sections: filled, host, opener };
}

export function closeContextMenu(): void {
  contextMenuState.value = undefined;
}

export function clearSelection(): void {
  getSelection()?.removeAllRanges();
}
