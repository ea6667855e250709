import { useEffect, useRef } from 'preact/hooks';
import { hapticTick } from '../../foundation/platform.ts';
import { useLatest } from '../hooks/use-latest.ts';
import { closestTo, editableFields } from '../listen.ts';
import { runOrNotify } from '../notices/toasts.ts';
import { clearSelection, contextMenuState, openContextMenu } from './context-menu.ts';
import type { MenuSection } from './menu-sections.ts';

/** A builder may first fetch its code. */
export type MenuBuilder = (opened: {
  touch: boolean;
  at: HTMLElement;
}) => readonly MenuSection[] | Promise<readonly MenuSection[]>;

type OnRow<Kind extends Event> = Kind & { currentTarget: HTMLElement };

interface Press {
  x: number;
  y: number;
  touch: boolean;
  timer?: ReturnType<typeof setTimeout>;
  /** The press lasted, and opened the menu. */
  long?: boolean;
}

const longPressMs = 500;
const tolerancePx = 10;

/**
 * The handlers that give a row its menu, by right click, the menu key or a long press. With `touchByButton` a finger
 * opens it by a button of the row instead, and a long press selects text.
 */
export function useContextMenu(builder: MenuBuilder, { touchByButton = false } = {}) {
  const latestBuilder = useLatest(builder);
  const press = useRef<Press>({ x: 0, y: 0, touch: false });
  const cancel = () => clearTimeout(press.current.timer);
  useEffect(() => cancel, []);

  async function open(at: HTMLElement, x: number, y: number): Promise<void> {
    const { touch } = press.current;
    if (touch) clearSelection();
    const focused = document.activeElement instanceof HTMLElement && !touch ? document.activeElement : null;
    const sections = await runOrNotify(() => latestBuilder.current({ touch, at }));
    openContextMenu(x, y, sections ?? [], at.closest('dialog'), focused);
  }

  return {
    onContextMenu(event: OnRow<MouseEvent>): void {
      if (closestTo(event, editableFields) || (touchByButton && press.current.touch)) return;
      event.preventDefault();
      event.stopPropagation();
      cancel();
      if (press.current.long) clearSelection();
      else void open(event.currentTarget, event.clientX, event.clientY);
    },
    onPointerDown(event: OnRow<PointerEvent>): void {
      cancel();
      const { currentTarget: row, clientX: x, clientY: y, pointerType } = event;
      const started: Press = { x, y, touch: pointerType === 'touch' || !pointerType };
      press.current = started;
      if (!started.touch || touchByButton || closestTo(event, editableFields)) return;
      started.timer = setTimeout(async () => {
        started.long = true;
        await open(row, x, y);
        if (contextMenuState.peek()) hapticTick();
      }, longPressMs);
    },
    onPointerMove({ clientX, clientY }: PointerEvent): void {
      if (Math.hypot(clientX - press.current.x, clientY - press.current.y) > tolerancePx) cancel();
    },
    onPointerUp: cancel,
    onPointerCancel: cancel,
    onClickCapture(event: MouseEvent): void {
      if (!press.current.long) return;
      press.current.long = false;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
