import { effect, signal, untracked } from '@preact/signals';
import { together } from '../../controls/listen.ts';
import { addNoticeProvider, noticePriority } from '../../controls/notices/notices.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { offeredToken } from '../../foundation/link/page-key.ts';
import { changeToken, Refused, renewKey, whoseToken } from '../../foundation/link/proven-line.ts';
import { session } from '../../foundation/link/session.ts';

/** A link that was opened here may sign in somebody else than who is signed in. It does so when the person says so. */
export function watchOfferedSignIn(): () => void {
  const offer = signal<{ token: string; name: string } | null>(null);
  const decline = () => {
    offer.value = null;
    offeredToken.value = undefined;
  };

  async function judge(token: string): Promise<void> {
    try {
      const { person, ofStart } = await whoseToken(token);
      if (offeredToken.peek() !== token) return;
      if (ofStart && session.peek()?.kind === 'owner') await renewKey(token);
      // It signs in who is signed in already.
      if (person?.id === session.peek()?.person?.id) decline();
      else offer.value = { token, name: person?.name ?? 'the owner' };
    } catch (error) {
      if (error instanceof Refused) decline();
    }
  }

  return together(
    effect(() => {
      const token = liveDataShown.value && offeredToken.value;
      if (token) untracked(() => void judge(token));
    }),
    addNoticeProvider(() => {
      if (!offer.value) return undefined;
      const { token, name } = offer.value;
      const accept = async () => {
        if (await runOrNotify(() => changeToken(token), 'Not signed in')) location.reload();
      };
      return {
        id: 'offered-sign-in',
        tone: 'warn',
        priority: noticePriority.request,
        text: `A link wants to sign this browser in as ${name}.`,
        actions: [
          { label: 'Stay signed in', primary: true, run: decline },
          { label: `Sign in as ${name}`, run: accept },
        ],
      };
    }),
  );
}
