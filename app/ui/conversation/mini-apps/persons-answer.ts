import { appAnswerText } from '../../../../common/blocks/answers/answer-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { askRequest, confirmDialog } from '../../controls/layers/ask.ts';
import { listen, together } from '../../controls/listen.ts';

/** For so long a press counts as one just made, also in the browser's own account of it. */
const freshMs = 5 * secondMs;

/** The last press inside each mini-app. The browser counts it for the whole page, and another app can take the focus. */
const presses = new Map<HTMLIFrameElement, number>();

/**
 * A mini-app's answer to its own to-do counts as the person's, so it needs a press of theirs: one just made inside the
 * app, or on a button of ours that shows the answer.
 */
export function watchAnswers(frame: HTMLIFrameElement) {
  let pressedOutside = -Infinity;
  const note = () => (pressedOutside = performance.now());
  const options = { capture: true };
  const isPressed = () =>
    navigator.userActivation?.isActive === true &&
    document.activeElement === frame &&
    performance.now() - pressedOutside > freshMs &&
    [...presses].every(([other, at]) => other === frame || performance.now() - at > freshMs);
  return {
    isPressed,
    pressed: () => void presses.set(frame, performance.now()),
    stop: together(
      () => presses.delete(frame),
      listen(window, 'pointerdown', note, options),
      listen(window, 'keydown', note, options),
    ),
    async isPersons(answer: unknown, title = 'this mini-app'): Promise<boolean> {
      if (isPressed()) return true;
      if (askRequest.peek()) return false;
      const body = appAnswerText(answer);
      return confirmDialog({ title: `Send the answer of ${title}?`, body, confirmLabel: 'Send', careful: true });
    },
  };
}
