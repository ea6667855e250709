import { dropUndefined } from '../../../../../common/columns.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import { maxLabelLength, typedLabel } from '../../../../../common/models/accounts/account-labels.ts';
import { providerName } from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { secretIdOf } from '../../../../../common/secrets/secret-handles.ts';
import { askText, confirmDialog } from '../../../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { accountList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';

// What a person can do with a model account. Every change comes back as an event, which redraws the row.

export function findAccount(id: string): Account | undefined {
  return accountList.value.find((account) => account.id === id);
}

export function changeAccount({ id }: Account, change: Omit<Sent<'accounts.update'>, 'id'>): Promise<Account> {
  return rpc.call('accounts.update', { id, ...change });
}

/** An account that is entered again: what people chose for the old one, which goes last, holds for the new one too. */
export async function replaceAccount(old: Account, connection: Sent<'accounts.add'>): Promise<Account> {
  const added = await rpc.call('accounts.add', connection);
  if (added.id === old.id) return added;
  const isSameService = added.provider === old.provider && added.baseUrl === old.baseUrl;
  const kept = {
    priority: old.priority,
    credits: isSameService ? old.credits : undefined,
    ownServer: isSameService ? old.ownServer : undefined,
    // The form has the name, and whoever enters it wants it on.
    label: undefined,
    enabled: undefined,
    // Of plans alone.
    extraUsage: undefined,
    thisPcOnly: undefined,
    planVoice: undefined,
  } satisfies Record<Exclude<keyof Sent<'accounts.update'>, 'id'>, unknown>;
  const takeItsPlace = async () => {
    const account = await changeAccount(added, dropUndefined(kept));
    await rpc.call('accounts.remove', { id: old.id });
    return account;
  };
  // The new one stands in any case.
  return (await runOrNotify(takeItsPlace)) ?? added;
}

export async function swapPlaces(account: Account, neighbour: Account, direction: -1 | 1): Promise<void> {
  const nudge = neighbour.priority === account.priority ? direction : 0;
  await changeAccount(account, { priority: neighbour.priority + nudge });
  await changeAccount(neighbour, { priority: account.priority });
}

export async function renameAccount(account: Account): Promise<void> {
  const typed = await askText({
    title: 'Rename',
    label: 'Name',
    maxChars: maxLabelLength,
    value: account.label,
    confirmLabel: 'Rename',
    allowEmpty: true,
  });
  const label = typedLabel(typed) || providerName(account.provider);
  if (typed !== undefined && label !== account.label) await changeAccount(account, { label });
}

export async function shareWithAllPcs(account: Account, shared: boolean): Promise<void> {
  const question = {
    title: pcText(`Keep ${account.label} on this PC only?`),
    body: "The company's other PCs drop this account and its sign‑in. Work there continues on their other accounts, if they have any.",
    confirmLabel: pcText('Only on this PC'),
  };
  if (shared || (await confirmDialog(question))) await changeAccount(account, { thisPcOnly: !shared });
}

export async function signOutAccount({ id, label, email }: Account): Promise<void> {
  const sure = await confirmDialog({
    title: `Sign out of ${label}?`,
    body: pcText(
      `This signs ${email ?? 'this login'} out on this PC, so every company here that uses this sign-in loses it. To stop using it in this company only, choose Remove instead.`,
    ),
    confirmLabel: 'Sign out',
    danger: true,
  });
  if (sure) await rpc.call('accounts.logout', { id });
}

export async function askToRemove(account: Account): Promise<void> {
  const question = {
    title: `Remove ${account.label}?`,
    body: removalText(account),
    confirmLabel: 'Remove',
    danger: true,
  };
  if (await confirmDialog(question)) await rpc.call('accounts.remove', { id: account.id });
}

/** Its key stays where something else works with it. */
export async function removeWithKey({ id, secretId }: Account): Promise<void> {
  await rpc.call('accounts.remove', { id });
  const keyId = secretIdOf(secretId);
  const stored = keyId && (await rpc.call('secrets.list')).find((secret) => secret.id === keyId);
  if (stored && !stored.usedBy)
    await runOrNotify(() => rpc.call('secrets.delete', { id: stored.id }), 'Its key is still in Settings › Secrets');
}

export async function deleteHistories({ id, label }: Account): Promise<void> {
  const sure = await confirmDialog({
    title: `Delete Claude Code histories of ${label}?`,
    body: 'Claude Code deletes every stored session of this account. Chats on this account start fresh sessions with their recent messages. This cannot be undone.',
    confirmLabel: 'Delete histories',
    danger: true,
  });
  if (!sure) return;
  const { purged, message } = await rpc.call('privacy.purgeProviderHistory', { accountId: id, confirm: true });
  showToast({ title: purged ? 'Claude Code histories deleted' : message || 'Nothing to delete' });
}

/** What removing the account does, here and on the company's other PCs. */
function removalText(account: Account): string {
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
    return pcText(
      `This company stops using ${email ?? 'this sign-in'}. Nothing is signed out: the sign-in stays on this PC, other companies that use it keep it, and you can add it again under Settings › Models.`,
    );
  if (auth === 'env') return `Tamsel stops using the key in ${envVar}; the variable itself stays as it is.`;
  if (secretId?.startsWith('secret://'))
    return 'Tamsel stops using this connection; its key stays in Settings › Secrets.';
  if (auth === 'api_key')
    return 'Tamsel stops using this connection, and deletes its stored key unless something else uses it.';
  return detected
    ? 'The server keeps running; Tamsel stops using it until you add it again under Settings › Models.'
    : 'The server keeps running; Tamsel stops using this account.';
}
