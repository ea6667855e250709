import { mayBeOwnServer } from '../../../../../common/models/provider-catalog.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { accountServes } from '../../../../../common/records/catalog-model.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { askChoice } from '../../../controls/layers/ask.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { accountList, modelList } from '../../../data/models.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { changeAccount } from './account-actions.ts';

// Whether a server on the web is the person's own. What an agent is told on their own servers stays there.

/** Before a model is pinned: its server's place decides where the agent's words may go. */
export async function askWhoseModel(modelId: string | undefined): Promise<void> {
  const model = modelList.value.find(({ id }) => id === modelId);
  if (!model) return;
  for (const account of accountList.value) if (accountServes(account, model)) await askWhoseServer(account);
}

/** Once. Without an answer it counts as somebody else's, and the next pin asks again. */
export async function askWhoseServer(account: Account): Promise<void> {
  if (account.ownServer === undefined && mayBeOwnServer(account) && canCall('accounts.update'))
    await runOrNotify(() => changeWhoseServer(account), 'Could not save');
}

export async function changeWhoseServer(account: Account): Promise<void> {
  const answer = await askChoice({
    title: 'Is this your own server?',
    body: `Tamsel can't tell who runs ${tryParseUrl(account.baseUrl ?? '')?.hostname ?? account.label}. Your answer decides where the words of agents go that you give a model from there.`,
    choices: [
      {
        value: 'own',
        label: 'Yes, it is mine',
        hint: 'What you tell these agents stays on your own servers and PCs. When they are off, the agents wait',
      },
      {
        value: 'other',
        label: 'No, somebody else runs it',
        hint: 'When it is off, these agents go on with your other models, also those on the web',
      },
    ],
    value: account.ownServer === undefined ? undefined : account.ownServer ? 'own' : 'other',
    confirmLabel: 'Save',
  });
  if (answer) await changeAccount(account, { ownServer: answer === 'own' });
}
