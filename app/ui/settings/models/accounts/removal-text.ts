import type { Account } from '../../../../../common/records/account.ts';

/** What removing the account does, here and on the company's other PCs. */
export function removalText(account: Account): string {
  const { auth, state, email, home, detected, thisPcOnly } = account;
  const neverSignedIn = auth === 'cli' && state === 'needs_login' && !email;
  const here = neverSignedIn
    ? 'This company stops using this account. It is not signed in, so there is nothing to sign out. You can add it again under Settings › Models.'
    : whatStays(account);
  if (thisPcOnly || (detected && auth !== 'cli')) return here;
  const copies = auth === 'cli' && home && !neverSignedIn;
  return `${here} It also goes from this company's other PCs.${copies ? ' Their copy of the sign-in goes with it, unless another company on that PC uses it.' : ''}`;
}

function whatStays({ auth, email, envVar, secretId, detected }: Account): string {
  if (auth === 'cli')
    return `This company stops using ${email ?? 'this sign-in'}. Nothing is signed out: the sign-in stays on this PC, other companies that use it keep it, and you can add it again under Settings › Models.`;
  if (auth === 'env') return `Tamsel stops using the key in ${envVar}; the variable itself stays as it is.`;
  if (secretId?.startsWith('secret://'))
    return 'Tamsel stops using this connection; its key stays in Settings › Secrets.';
  if (auth === 'api_key') return 'Tamsel deletes the stored key and stops using this connection.';
  return detected
    ? 'The server keeps running; Tamsel stops using it until you add it again under Settings › Models.'
    : 'The server keeps running; Tamsel stops using this account.';
}
