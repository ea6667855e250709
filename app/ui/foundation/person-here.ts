// Whether the person is before this page. Whatever counts as seen because it is on view asks here: a window stays open
// and visible to its page while nobody is there, or while it is covered, minimised or locked.
import { signal } from '@preact/signals';
import { isPersonAt, type WindowUse } from '../../../common/desktop/window-use.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { desktopBridge } from './hosts.ts';
import { onPhone } from './layout.ts';

/** Changes whenever somebody may have come back. */
const returns = signal(0);
let usedAt = 0;
/** The desktop's window has the focus also while a website in its pane takes that from the page. */
let windowHasFocus: boolean | undefined;
let toldAt = 0;
let pointerAt = '';
let frameTimer: ReturnType<typeof setTimeout> | undefined;

/** A view or an effect that asks is run again when the person comes back, but not when they leave. */
export function isPersonHere(): boolean {
  void returns.value;
  return isPersonAt({ focused: hasFocus(), usedAt }, Date.now());
}

/** They do something here. What is no input of this page, such as their voice, is noted by whoever hears of it. */
export function notePerson(): void {
  const now = Date.now();
  const wasHere = isPersonAt({ focused: true, usedAt }, now);
  usedAt = now;
  if (!wasHere) returns.value++;
  if (Math.abs(now - toldAt) < secondMs) return;
  toldAt = now;
  desktopBridge?.windowUsed?.();
}

export function watchPerson(): void {
  // No "scroll": a list scrolls by itself, too, to a new line for instance.
  const inputs = ['pointerdown', 'pointermove', 'keydown', 'wheel', 'touchstart', 'touchmove'] as const;
  for (const name of inputs) addEventListener(name, hear, { capture: true, passive: true });
  addEventListener('blur', followFrame);

  if (desktopBridge?.onWindowUse) {
    windowHasFocus = false;
    desktopBridge.onWindowUse((use: WindowUse) => {
      [windowHasFocus, usedAt] = [use.focused, use.usedAt];
      returns.value++;
    });
    return;
  }
  addEventListener('focus', () => returns.value++);
  // Nobody but the person opens a tab or turns to it, while a page may load anew by itself.
  document.addEventListener('visibilitychange', () => document.hidden || notePerson());
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (!document.hidden && (onPhone() || visit?.type !== 'reload')) notePerson();
}

function hasFocus(): boolean {
  // A phone's app shows nothing else, and may not give its page the focus.
  return windowHasFocus ?? (!document.hidden && (onPhone() || document.hasFocus()));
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
