import { signal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import type { DesktopApi } from '../../../common/desktop/desktop-api.ts';
import type { BubbleGesture, BubbleState } from '../../../common/desktop/web-tab-record.ts';
import { AppMark } from '../controls/app-mark.tsx';
import { IconButton } from '../controls/button.tsx';
import { classes } from '../controls/classes.ts';
import { desktopApi } from '../foundation/hosts.ts';
import { toggleSidebar } from '../frame/desktop/frame-layout.ts';
import { firstCells } from '../frame/header/cells.ts';
import { distance, type Point, parkRadius } from './bubble-drag.ts';
import './bubble.css';

const pullPx = 5;
const isOut = signal(false);

/** While the desktop offers its bubble, the sidebar's header has a home for it. */
export function startDesktopBubble({ bubbleState, onBubbleState }: DesktopApi): void {
  let heard = false;
  function take({ available, out }: BubbleState): void {
    isOut.value = out;
    if (available === (firstCells.peek().side !== undefined)) return;
    firstCells.value = { side: available ? { id: 'bubble', slot: <BubbleHome /> } : undefined };
  }
  onBubbleState?.((state) => {
    heard = true;
    take(state);
  });
  // Without an answer there is none.
  bubbleState?.().then(
    (state) => heard || take(state),
    () => {},
  );
}

function BubbleHome() {
  return (
    <div class="bubble-home">
      <DesktopBubbleHandle />
      <IconButton icon="sidebar-simple" iconSize={18} label="Hide sidebar" onClick={toggleSidebar} />
    </div>
  );
}

/** A press shows the bubble, a pull takes it along. The desktop follows the pointer by itself. */
function DesktopBubbleHandle() {
  const press = useRef<{ id: number; start: Point; pulling: boolean }>(undefined);
  const pulled = useRef(false);
  const tell = (gesture: BubbleGesture) => desktopApi?.bubbleHandle?.(gesture);
  useEffect(() => () => void (press.current?.pulling && tell('drop')), []);

  function onPointerDown(event: PointerEvent & { currentTarget: HTMLElement }): void {
    if (event.button !== 0 || !event.isPrimary) return;
    press.current = { id: event.pointerId, start: pointOf(event), pulling: false };
    pulled.current = false;
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function onPointerMove(event: PointerEvent): void {
    const held = press.current;
    if (held?.id !== event.pointerId) return;
    if (held.pulling) tell('move');
    else if (distance(held.start, pointOf(event)) >= pullPx) {
      held.pulling = true;
      tell('pull');
    }
  }

  function end(event: PointerEvent & { currentTarget: HTMLElement }): void {
    const held = press.current;
    if (held?.id !== event.pointerId) return;
    press.current = undefined;
    pulled.current = held.pulling;
    if (!held.pulling) return;
    const { left, right, top, bottom } = event.currentTarget.getBoundingClientRect();
    const isHome = distance(pointOf(event), { x: (left + right) / 2, y: (top + bottom) / 2 }) <= parkRadius;
    tell(isHome ? 'park' : 'drop');
  }

  function onClick({ detail }: MouseEvent): void {
    if (detail === 0 || !pulled.current) tell('press');
    pulled.current = false;
  }

  return (
    <button
      type="button"
      class={classes('bubble-handle', isOut.value && 'out')}
      aria-label="Show or move the floating Tamsel bubble"
      title="Click to show the bubble, drag to move it"
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onClick={onClick}
    >
      <AppMark size={22} />
    </button>
  );
}

function pointOf({ clientX: x, clientY: y }: PointerEvent): Point {
  return { x, y };
}
