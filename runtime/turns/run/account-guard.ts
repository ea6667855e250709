import { OstrelError } from '../../../common/errors.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../common/models/accounts/paid-use.ts';
import type { UsageLimits } from '../../../common/records/account.ts';
import { guarded } from '../../../machine/log/log.ts';
import { keySecretId } from '../../models/accounts/keys/key-secrets.ts';
import { keyTwins } from '../../models/accounts/keys/key-twins.ts';
import type { StoppedRun } from '../../models/accounts/marks/account-error-kind.ts';
import { accountErrorKind } from '../../models/accounts/marks/account-error-kind.ts';
import { markAccountAfterError, releaseAccountHold } from '../../models/accounts/marks/mark-account-after-error.ts';
import type { Services } from '../../services.ts';
import type { TurnRoute } from '../route/turn-route.ts';

/** Asked before every request to the model: the account may have been switched off, or paid use forbidden, meanwhile. */
export function assertMayDispatch({ accounts, settings, clock }: Services, { accountId, model }: TurnRoute): void {
  const account = accounts.get(accountId);
  if (!account?.enabled) {
    throw new OstrelError('unavailable', 'The account of this turn was switched off.', {
      details: { switchedOff: true },
    });
  }
  assertPaidUseAllowed(settings, account, 'turn', { now: clock.now(), model });
}

/**
 * Hears at once when the key with which an attempt works is deleted or another one, and ends the attempt: a key is taken out of
 * use because nobody may go on with it. Gives what ends the watch.
 */
export function watchKey(
  { secrets, accounts }: Pick<Services, 'secrets' | 'accounts'>,
  { accountId }: TurnRoute,
  cut: (error: OstrelError) => void,
): () => void {
  const valueNow = () => {
    const { secretId } = accounts.get(accountId) ?? {};
    return secretId && secrets.find(keySecretId(secretId))?.row.cipher?.toString();
  };
  const value = valueNow();
  if (!value) return () => {};
  return secrets.observe(() => {
    const now = valueNow();
    if (now === value) return;
    const [what, details] = now ? ['changed', { newKey: true }] : ['deleted', { switchedOff: true }];
    cut(new OstrelError('unavailable', `The API key of this turn was ${what}.`, { details }));
  });
}

/** Keeps a reading that came during a turn. Gives the refusal when it shows that the next step would be paid. */
export function takeLimits(services: Services, route: TurnRoute, limits: UsageLimits): OstrelError | undefined {
  const { accounts, settings, clock, log } = services;
  guarded(log, 'limits update failed', () => accounts.updateLimits(route.accountId, limits));
  const account = accounts.get(route.accountId);
  const use = { now: clock.now(), model: route.model };
  const cause = paidUseReason(settings, account, limits, use);
  return cause === 'extra_usage' ? paidUseRefusal(account, cause, 'turn', use) : undefined;
}

/** Tells the accounts how an attempt ended. A model that declined says nothing about its account. */
export function markAccounts(services: Services, { account, model }: TurnRoute, result: StoppedRun): void {
  const mark = () => {
    if (result.stop === 'done') {
      services.router.late.served(account.id);
      return releaseAccountHold(services, account);
    }
    const { declined, setup, local, quietMs } = result.error?.details ?? {};
    if (declined || setup) return;
    if (local) services.router.late.failed(account.id, { quiet: quietMs !== undefined });
    for (const failed of [account, ...keyTwins(services, account)])
      markAccountAfterError(services, failed, model, result);
  };
  const about = { accountId: account.id, kind: accountErrorKind(result) };
  guarded(services.log, 'recording the account failure failed', mark, about);
}
