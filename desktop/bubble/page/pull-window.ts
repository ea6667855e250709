import type { BubbleAction } from '../model/bubble-action.ts';

const pullPixels = 5;
const holdMs = 350;
const checkMs = 16;

interface Pulled {
  post(action: BubbleAction): Promise<void>;
  tap(): void;
  /** The pointer stays down without moving. */
  hold?: { begin(): void; end(): void };
}

/** Lets the person move the bubble's window by an element of its page. */
export function pullWindow(element: HTMLElement, { post, tap, hold }: Pulled): void {
  let wanted: { x: number; y: number } | undefined;
  let moving = false;

  async function follow(): Promise<void> {
    if (moving) return;
    moving = true;
    while (wanted) {
      const place = wanted;
      wanted = undefined;
      await post({ act: 'move', ...place });
    }
    moving = false;
  }

  element.addEventListener('pointerdown', (down) => {
    if (down.button !== 0) return;
    element.setPointerCapture(down.pointerId);
    const from = { x: down.screenX, y: down.screenY };
    const inside = { x: down.screenX - window.screenX, y: down.screenY - window.screenY };
    let state: 'pressed' | 'pulled' | 'held' = 'pressed';
    const timer =
      hold &&
      setTimeout(() => {
        state = 'held';
        hold.begin();
      }, holdMs);

    const move = ({ screenX, screenY }: PointerEvent) => {
      if (state === 'held') return;
      if (state === 'pressed' && Math.hypot(screenX - from.x, screenY - from.y) < pullPixels) return;
      clearTimeout(timer);
      state = 'pulled';
      wanted = { x: screenX - inside.x, y: screenY - inside.y };
      void follow();
    };
    const end = async (event: PointerEvent) => {
      clearTimeout(timer);
      element.removeEventListener('pointermove', move);
      for (const name of ['pointerup', 'pointercancel'] as const) element.removeEventListener(name, end);
      if (state === 'held') return hold?.end();
      if (state === 'pressed') return event.type === 'pointerup' ? tap() : undefined;
      while (moving || wanted) await new Promise((resolve) => setTimeout(resolve, checkMs));
      await post({ act: 'moved' });
    };
    element.addEventListener('pointermove', move);
    for (const name of ['pointerup', 'pointercancel'] as const) element.addEventListener(name, end);
  });
}
