import { answerText } from '../../../../common/blocks/answers/answer-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { askRequest, confirmDialog } from '../../controls/layers/ask.ts';
import { listen, together } from '../../controls/listen.ts';

/** For so long a press counts as one just made, also in the browser's own account of it. */
const freshMs = 5 * secondMs;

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
    performance.now() - pressedOutside > freshMs;
  return {
    stop: together(listen(window, 'pointerdown', note, options), listen(window, 'keydown', note, options)),
    async isPersons(answer: unknown, title = 'this mini-app'): Promise<boolean> {
      if (isPressed()) return true;
      if (askRequest.peek()) return false;
      const body = answerText({ type: 'app' }, answer);
      return confirmDialog({ title: `Send the answer of ${title}?`, body, confirmLabel: 'Send', careful: true });
    },
  };
}
