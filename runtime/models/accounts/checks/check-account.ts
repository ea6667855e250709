import { isMediaProvider } from '../../../../common/models/providers.ts';
import type { Account, AccountState } from '../../../../common/records/account.ts';
import type { AccountCheck } from '../../../engines/contract/engine.ts';
import { engineOf } from '../account-engine.ts';
import type { AccountsService } from '../accounts-service.ts';
import { envKey } from '../keys/env-key.ts';
import { mediaKeyState } from '../keys/media-key-state.ts';
import { sameConnection } from '../keys/same-connection.ts';

type CheckOptions = { background: boolean; details: boolean };

export async function checkAccount(
  accounts: AccountsService,
  id: string,
  options: CheckOptions,
): Promise<Account | undefined> {
  const { services } = accounts;
  const asked = accounts.require(id);
  const { provider, auth, enabled } = asked;
  if (enabled && auth === 'env' && !envKey(asked, services.outside.env)) return checked(accounts, asked, 'needs_login');

  if (enabled && auth === 'api_key' && isMediaProvider(provider) && asked.secretId) {
    const state = await mediaKeyState(asked, () => accounts.apiKey(id), services.outside);
    return afterAnswer(accounts, asked, (account) => checked(accounts, account, state));
  }
  const engine = engineOf(services, provider);
  if (!engine) {
    return enabled && (auth === 'env' || provider === 'decision-api') ? checked(accounts, asked, 'ok') : asked;
  }
  await services.sync.renewals.ahead(asked);
  const answer = await engine.checkAccount(asked, options);
  accounts.signOuts.retaking.delete(id);
  return afterAnswer(accounts, asked, (account) => takeAnswer(accounts, account, answer, options.background));
}

/** An answer about a server or key that the account no longer has says nothing about it. */
function afterAnswer(accounts: AccountsService, asked: Account, take: (account: Account) => Account) {
  if (accounts.disposed) return asked;
  const account = accounts.get(asked.id);
  return account && sameConnection(account, asked) ? take(account) : account;
}

function checked(accounts: AccountsService, account: Account, state: AccountState): Account {
  const checkedAt = accounts.services.clock.now();
  return accounts.save({ ...account, state: account.enabled ? state : 'disabled', checkedAt });
}

function takeAnswer(accounts: AccountsService, before: Account, answer: AccountCheck, background: boolean): Account {
  const { signIns, signOuts } = accounts;
  if (answer.state === 'needs_login' && signOuts.retake(before)) return before;
  signIns.installer.follow(before, answer);
  const next = accounts.readings.next(before, answer, background);
  if (!next) return before;

  const saved = accounts.save(next);
  if (answer.state === 'ok') signIns.homes.clearSignedOut(saved);
  return saved;
}
