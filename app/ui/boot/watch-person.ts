import { secondMs } from '../../../common/time/durations.ts';
import { desktopApi } from '../foundation/hosts.ts';
import { onPhone } from '../foundation/layout.ts';
import { noteFocus, notePerson } from '../foundation/person-here.ts';

let pointerAt = '';
let frameTimer: ReturnType<typeof setTimeout> | undefined;

/** Notes all that the person does in this page. */
export function watchPerson(): void {
  // No "scroll": a list scrolls by itself, too, to a new line for instance.
  const inputs = ['pointerdown', 'pointermove', 'keydown', 'wheel', 'touchstart', 'touchmove'] as const;
  for (const name of inputs) addEventListener(name, hear, { capture: true, passive: true });
  addEventListener('blur', followFrame);
  // The desktop's window opens by itself, too, and tells of its focus.
  if (desktopApi?.onWindowUse) return;

  addEventListener('focus', noteFocus);
  // Nobody but the person opens a tab or turns to it, while a page may load anew by itself.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return;
    notePerson();
    noteFocus();
  });
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (!document.hidden && (onPhone() || visit?.type !== 'reload')) notePerson();
}

function hear(event: Event): void {
  if (!event.isTrusted) return;
  if (event.type === 'pointermove') {
    // A page that moves under a resting pointer may be told of it as of a move.
    const { screenX, screenY } = event as PointerEvent;
    const place = `${screenX},${screenY}`;
    if (place === pointerAt) return;
    pointerAt = place;
  }
  notePerson();
}

/** A frame, such as a mini-app's, hears its own input alone. A press there shows on the whole page for some seconds. */
function followFrame(): void {
  clearTimeout(frameTimer);
  if (!(document.activeElement instanceof HTMLIFrameElement)) return;
  if (navigator.userActivation?.isActive) notePerson();
  frameTimer = setTimeout(followFrame, secondMs);
}
