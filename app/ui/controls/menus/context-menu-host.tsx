import { createPortal } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { isPcWindow } from '../../foundation/platform.ts';
import { closestTo, editableFields, listen } from '../listen.ts';
import { closeContextMenu, contextMenuState } from './context-menu.ts';
import { LazyMenu } from './lazy-menu.ts';

export function ContextMenuHost() {
  const state = contextMenuState.value;
  useEffect(() => (isPcWindow ? listen(document, 'contextmenu', onTextMenu) : undefined), []);
  return state ? <MenuAtPoint key={`${state.x},${state.y}`} {...state} /> : null;
}

function MenuAtPoint({ x, y, sections, host, opener = null }: NonNullable<typeof contextMenuState.value>) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const point = <span ref={setAnchor} style={{ position: 'fixed', left: `${x}px`, top: `${y}px` }} />;
  return (
    <>
      {createPortal(point, host?.isConnected ? host : document.body)}
      <LazyMenu
        open
        anchor={anchor}
        label="Context menu"
        sections={sections}
        returnFocusTo={opener}
        onClose={closeContextMenu}
      />
    </>
  );
}

/** The browser's own menu has no place in the app's window: half of its entries do nothing there. */
async function onTextMenu(event: MouseEvent): Promise<void> {
  if (event.defaultPrevented || closestTo(event, editableFields)) return;
  event.preventDefault();
  const [link, selected] = [closestTo(event, 'a[href]'), getSelection()?.toString().trim() ?? ''];
  if (link || selected) (await import('./text-menu.ts')).openTextMenu(event, link, selected);
}
