// Whether the person is before this page. Whatever counts as seen because it is on view asks here: a window stays open
// and visible to its page while nobody is there, or while it is covered, minimised or locked.
import { signal } from '@preact/signals';
import { isPersonAt } from '../../../common/desktop/window-use.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { desktopApi } from './hosts.ts';
import { onPhone } from './layout.ts';

/** Changes whenever somebody may have come back. */
const returns = signal(0);
let usedAt = 0;
let toldAt = 0;
/** The desktop's window has the focus also while a website in its pane takes that from the page. */
let windowHasFocus = desktopApi?.onWindowUse && false;

desktopApi?.onWindowUse?.((use) => {
  [windowHasFocus, usedAt] = [use.focused, use.usedAt];
  noteFocus();
});

/** A view or an effect that asks is run again when the person comes back, but not when they leave. */
export function isPersonHere(): boolean {
  void returns.value;
  // A phone's app shows nothing else, and may not give its page the focus.
  const focused = windowHasFocus ?? (!document.hidden && (onPhone() || document.hasFocus()));
  return isPersonAt({ focused, usedAt }, Date.now());
}

/** They do something here. What is no input of this page, such as their voice, is noted by whoever hears of it. */
export function notePerson(): void {
  const now = Date.now();
  const wasHere = isPersonAt({ focused: true, usedAt }, now);
  usedAt = now;
  if (!wasHere) noteFocus();
  if (Math.abs(now - toldAt) < secondMs) return;
  toldAt = now;
  desktopApi?.windowUsed?.();
}

export function noteFocus(): void {
  returns.value++;
}
