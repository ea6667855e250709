import { creditsKeyOf, creditsLabel } from '../../../../../common/models/accounts/account-labels.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { accountList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { changeAccount } from '../accounts/account-actions.ts';
import { hasMonthlyCredits } from '../accounts/plans.ts';

export function linkedKeyAccount(plan: Account): Account | undefined {
  return creditsKeyOf(plan, accountList.value);
}

/** The old key goes only when Anthropic has accepted the new one. */
export async function saveCreditsKey(plan: Account, apiKey: string): Promise<void> {
  const old = linkedKeyAccount(plan);
  if (old) await rpc.call('accounts.test', { provider: 'anthropic', apiKey });
  const added = await rpc.call('accounts.add', { provider: 'anthropic', label: creditsLabel(plan), apiKey });
  if (hasMonthlyCredits(plan)) await changeAccount(added, { credits: true });
  if (old && old.id !== added.id) await removeWithSecret(old);
  showToast({ title: 'API key stored', body: 'It is kept encrypted and never shown again.' });
}

export async function removeCreditsKey(plan: Account, key: Account): Promise<void> {
  const sure = await confirmDialog({
    title: `Remove the API key of ${plan.label}?`,
    body: 'The key leaves this company. The plan itself stays.',
    confirmLabel: 'Remove',
    danger: true,
  });
  if (sure) await removeWithSecret(key);
}

export async function handCreditsToAgent(plan: Account): Promise<void> {
  const question = hasMonthlyCredits(plan)
    ? {
        title: 'Link your Anthropic Console organisation?',
        body: "The AI will sign in to Anthropic in your browser, link your Console organisation to this plan and create an API key called 'Tamsel'. Tamsel stores the key encrypted. Anthropic can't undo the link.",
        confirmLabel: 'Link and create key',
      }
    : {
        title: 'Create an Anthropic API key?',
        body: "The AI will sign in to Anthropic in your browser and create an API key called 'Tamsel'. Tamsel stores the key encrypted. The key is billed per use.",
        confirmLabel: 'Create key',
      };
  if (!(await confirmDialog({ ...question, careful: true, note: plan.email && `Account: ${plan.email}` }))) return;
  const { assignee } = await rpc.call('accounts.setupCredits', { id: plan.id });
  showToast({
    title: 'Handed to your manager',
    body: `${assignee} sets it up and asks you only for a step only you can do.`,
  });
}

async function removeWithSecret(key: Account): Promise<void> {
  await rpc.call('accounts.remove', { id: key.id });
  const id = secretIdOf(key);
  const shared = (await rpc.call('accounts.list')).some((other) => other.id !== key.id && secretIdOf(other) === id);
  if (id && !shared) await rpc.call('secrets.delete', { id }).catch(() => {});
}

function secretIdOf({ secretId }: Account): string | undefined {
  return secretId?.replace(/^secret:\/\//, '');
}
