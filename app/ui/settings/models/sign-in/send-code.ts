import { showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../../foundation/link/rpc-error.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { signInSheet } from './sign-in-state.ts';

/** A refused code ends the CLI's sign-in, so a new one is started. Fails where nobody knows whether it was refused. */
export async function sendCode(id: string, code: string): Promise<void> {
  const answer = await rpc.call('accounts.loginCode', { id, code }).catch((error) => {
    if (isPassingFailure(error)) throw error;
  });
  if (answer?.ok) return finishSignIn(id);
  if (signInSheet.value?.id !== id) return;
  const again = await rpc.call('accounts.login', { id }).catch(() => undefined);
  const sheet = signInSheet.value;
  if (sheet?.id === id) signInSheet.value = { ...sheet, url: again?.url ?? sheet.url, failed: true };
}

export function finishSignIn(id: string): void {
  if (signInSheet.value?.id !== id) return;
  signInSheet.value = undefined;
  showToast({ title: `${findAccount(id)?.label ?? 'Account'} signed in` });
}
