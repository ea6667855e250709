import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import { isNonChatModel } from '../../../common/models/models-for-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { needsSignIn } from '../settings/models/accounts/plans.ts';

/** The person may go on without it, and then has to know why nobody answers. */
export const paidUseMissing = 'Paid use is not allowed yet – your team cannot answer until it is.';

const cloudModel = /[:-]cloud$/i;

/** "unsigned": all that answers are a local server's cloud models, while a plan still waits for its sign-in. */
export function aiReadiness(
  accounts: readonly Account[],
  models: readonly CatalogModel[],
): 'none' | 'unsigned' | 'ready' {
  if (models.length === 0) return runnableAccounts(accounts).some(accountReady) ? 'ready' : 'none';
  const chatModels = models.filter((model) => model.available && !isNonChatModel(model));
  if (chatModels.length === 0) return 'none';
  const waitsForSignIn = accounts.some((account) => account.enabled && needsSignIn(account));
  return waitsForSignIn && chatModels.every(({ model }) => cloudModel.test(model)) ? 'unsigned' : 'ready';
}
