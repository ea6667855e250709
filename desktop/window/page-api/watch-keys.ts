import type { PageShell } from '../../platform/chromium/page/page-shell.ts';
import { FeedbackKey, type KeyPress } from '../keys/feedback-key.ts';

type Phase = 'down' | 'up';

/** Sees each key before the page does. Gives the way to hear of the feedback key. */
export function watchKeys({ isMac, development, shell }: { isMac: boolean; development: boolean; shell: PageShell }) {
  const heard = new Set<(phase: Phase) => void>();
  const tell = (phase: unknown) => {
    if (phase === 'down' || phase === 'up') for (const listener of [...heard]) listener(phase);
  };
  const feedbackKey = new FeedbackKey(isMac);

  function look(event: KeyboardEvent): void {
    const phase = feedbackKey.step(event as KeyPress);
    const isTools =
      development &&
      event.type === 'keydown' &&
      (event.key === 'F12' || (event.ctrlKey && event.shiftKey && event.code === 'KeyI'));
    if (!phase && !isTools) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (isTools) shell.send('window:developer-tools');
    tell(phase);
  }

  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, look, true);
  addEventListener('blur', () => tell(feedbackKey.release()));
  // From a browser tab in the window.
  shell.onMessage((channel, [phase]) => channel === 'feedback:key' && tell(phase));
  return (listener: (phase: Phase) => void): (() => void) => {
    if (typeof listener === 'function') heard.add(listener);
    return () => void heard.delete(listener);
  };
}
