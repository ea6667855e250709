import { minuteMs } from '../../../../common/time/durations.ts';
import { listen, together } from '../../controls/listen.ts';

const typingMs = 700;
const maxTheftsPerMinute = 3;

/**
 * Browsers let a frame take the focus by script, and with it the rest of a message or a password that is being typed.
 * The page sees no press inside a frame, so the field gets the focus back when it went in the midst of typing, or when
 * the person has not pressed anything for seconds. An app that keeps trying its luck is stopped.
 */
export function guardTyping(frame: HTMLIFrameElement, onPersistent: () => void): () => void {
  let typedAt = -Infinity;
  let thefts: number[] = [];

  function giveBack(field: HTMLElement): void {
    if (document.activeElement !== frame) return;
    if (performance.now() - typedAt > typingMs && navigator.userActivation?.isActive !== false) return;
    field.focus({ preventScroll: true });
    const now = performance.now();
    thefts = [...thefts.filter((at) => now - at < minuteMs), now];
    if (thefts.length > maxTheftsPerMinute) onPersistent();
  }

  return together(
    listen(window, 'keydown', ({ key }) => (typedAt = key === 'Tab' ? -Infinity : performance.now()), {
      capture: true,
    }),
    listen(window, 'focusout', ({ target }) => {
      if (target instanceof HTMLElement && target.matches(':read-write')) setTimeout(giveBack, 0, target);
    }),
  );
}
