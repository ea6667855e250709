import { signal } from '@preact/signals';
import { canTalk } from '../talk/can-talk.ts';
import { HoldTap } from './hold-tap.ts';

const form = () => import('../form/open-feedback.ts');
const talk = () => import('../talk/feedback-talk.ts');

/** The copy of the key that is held while the person talks. */
export const heldKey = signal<HTMLElement | null>(null);
let pressedKey: HTMLElement | null = null;

/** A tap opens or closes the form. Held, the key listens, and the words land in the form. */
const press = new HoldTap(
  {
    // The picture is of the moment of the press.
    press: () => void form().then(({ beginFeedback }) => beginFeedback()),
    tap: () => void form().then(({ toggleFeedbackForm }) => toggleFeedbackForm()),
    holdStart() {
      heldKey.value = pressedKey;
      void talk().then(({ startTalk }) => startTalk());
    },
    async holdEnd() {
      heldKey.value = null;
      const finished = (await talk()).finishTalk();
      await (await form()).openFeedbackForm();
      await finished;
    },
    holdCancel() {
      heldKey.value = null;
      void talk().then(({ cancelTalk }) => cancelTalk());
    },
  },
  canTalk,
);

export const feedbackPress = {
  down(key: HTMLElement | null): void {
    if (press.phase === 'idle') pressedKey = key;
    press.down();
  },
  up: () => press.up(),
  cancel: () => press.cancel(),
  key: () => press.key(),
};
