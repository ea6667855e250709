import { createPortal } from 'preact';
import { useState } from 'preact/hooks';
import { closeContextMenu, contextMenuState } from './context-menu.ts';
import { LazyMenu } from './lazy-menu.ts';

export function ContextMenuHost() {
  const state = contextMenuState.value;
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
