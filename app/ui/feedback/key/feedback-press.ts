import { signal } from '@preact/signals';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { HoldTap } from './hold-tap.ts';

const form = () => import('../form/open-feedback.ts');
const talk = () => import('../talk/feedback-talk.ts');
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
      void runOrNotify(async () => (await talk()).startTalk(), notOpened);
    },
    holdEnd: takeWords,
    // A gesture of the phone took the pointer away, and nobody wanted the words gone.
    holdCancel: takeWords,
  },
  canTalk,
);

function takeWords(): void {
  heldKey.value = null;
  void runOrNotify(async () => {
    const finished = (await talk()).finishTalk();
    await (await form()).openFeedbackForm();
    await finished;
  }, notOpened);
}

export const feedbackPress = {
  down(key: HTMLElement | null): void {
    if (press.phase === 'idle') pressedKey = key;
    press.down();
  },
  up: () => press.up(),
  cancel: () => press.cancel(),
  key: () => press.key(),
};

/** What listens comes from the runtime. Over plain http a browser gives no microphone. */
function canTalk(): boolean {
  return rpc.isOpen && canCall('voice.transcribe') && canCall('files.upload') && 'mediaDevices' in navigator;
}
