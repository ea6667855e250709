import { signal } from '@preact/signals';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { dictationCancelAction } from '../../voice/dictation/dictation-button.tsx';
import { finishInField, speakIntoField } from '../../voice/dictation/spoken-field.ts';
import { voiceProblem } from '../../voice/takes/voice-problem.ts';
import { feedbackSpeech } from '../talk/feedback-talk.ts';
import { HoldTap } from './hold-tap.ts';

const form = () => import('../form/open-feedback.ts');
const notOpened = 'Could not open the feedback form';

/** The copy of the key that is held while the person talks. */
export const heldKey = signal<HTMLElement | null>(null);
let pressedKey: HTMLElement | null = null;

/** A tap opens or closes the form. Held, the key listens, and the words land in the form. */
const press = new HoldTap(
  {
    // The picture is of the moment of the press. A form whose code does not come is told of at the tap.
    press: () =>
      void form().then(
        ({ beginFeedback }) => beginFeedback(),
        () => {},
      ),
    tap: () => void runOrNotify(async () => (await form()).toggleFeedbackForm(), notOpened),
    holdStart() {
      heldKey.value = pressedKey;
      void speakIntoField(feedbackSpeech);
    },
    holdEnd() {
      heldKey.value = null;
      void runOrNotify(async () => {
        const finished = finishInField(feedbackSpeech);
        await (await form()).openFeedbackForm();
        await finished;
      }, notOpened);
    },
    holdCancel() {
      heldKey.value = null;
      void dictationCancelAction(feedbackSpeech.key)?.run();
    },
  },
  // What listens comes from the runtime.
  () => rpc.isOpen && voiceProblem() === undefined,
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
