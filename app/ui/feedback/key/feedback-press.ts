import { signal } from '@preact/signals';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { holdToTalk } from '../talk/hold-to-talk.ts';
import { HoldTap } from './hold-tap.ts';

const form = () => import('../form/open-feedback.ts');
const notOpened = 'Could not open the feedback form';

/** The copy of the key that is held while the person talks. */
export const heldKey = signal<HTMLElement | null>(null);
let pressedKey: HTMLElement | null = null;
/** Its code is fetched at the first press. Until it has come, a held key is a tap. */
let talk: typeof holdToTalk | undefined;

/** A tap opens or closes the form. Held, the key listens, and the words land in the form. */
const press = new HoldTap(
  {
    // The picture is of the moment of the press. A form whose code does not come is told of at the tap.
    press() {
      form().then(
        ({ beginFeedback }) => beginFeedback(),
        () => {},
      );
      import('../talk/hold-to-talk.ts').then(
        (code) => (talk = code.holdToTalk),
        () => {},
      );
    },
    tap: () => void runOrNotify(async () => (await form()).toggleFeedbackForm(), notOpened),
    holdStart() {
      heldKey.value = pressedKey;
      void talk?.start();
    },
    holdEnd() {
      heldKey.value = null;
      void runOrNotify(async () => {
        const finished = talk?.finish();
        await (await form()).openFeedbackForm();
        await finished;
      }, notOpened);
    },
    holdCancel() {
      heldKey.value = null;
      void talk?.cancel();
    },
  },
  // What listens comes from the runtime.
  () => rpc.isOpen && talk?.possible() === true,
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
