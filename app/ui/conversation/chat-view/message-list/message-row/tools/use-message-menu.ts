import { useRef } from 'preact/hooks';
import { closestTo, editableFields } from '../../../../../controls/listen.ts';
import { openContextMenu } from '../../../../../controls/menus/context-menu.ts';
import { runOrNotify } from '../../../../../controls/notices/toasts.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import type { OpenMenu } from './message-tools.tsx';

/** Gives a row its menu: by right click or the menu key, and by its button. A long press selects text instead. */
export function useMessageMenu(message: Line, edit: () => void) {
  const row = useRef<HTMLElement>(null);
  const pointer = useRef('');

  const open: OpenMenu = ({ x, y, touch, opener }) =>
    void runOrNotify(async () => {
      const { messageMenu } = await import('./message-menu.ts');
      const at = row.current;
      if (at) openContextMenu(x, y, messageMenu(message, { touch, at }, { edit }), at.closest('dialog'), opener ?? at);
    });

  function onContextMenu(event: MouseEvent): void {
    // On a link or in a field, the browser's own menu is the one that people look for.
    if (pointer.current === 'touch' || closestTo(event, `${editableFields}, a[href]`)) return;
    event.preventDefault();
    open({ x: event.clientX, y: event.clientY, touch: false });
  }

  const onPointerDown = ({ pointerType }: PointerEvent) => (pointer.current = pointerType);
  return { row, open, handlers: { onContextMenu, onPointerDown } };
}
