import { OstrelError } from '../../../common/errors.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../common/models/accounts/paid-use.ts';
import type { UsageLimits } from '../../../common/records/account.ts';
import { guarded } from '../../../machine/log/log.ts';
import { keyTwins } from '../../models/accounts/keys/key-twins.ts';
import { watchKey } from '../../models/accounts/keys/watch-key.ts';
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

/** Nobody may go on with a key that was taken out of use, so the attempt that works with it ends. Gives what ends the watch. */
export function cutWithKey(
  services: Services,
  { accountId }: TurnRoute,
  cut: (error: OstrelError) => void,
): () => void {
  return watchKey(services, accountId, (how) => {
    const details = how === 'changed' ? { newKey: true } : { switchedOff: true };
    cut(new OstrelError('unavailable', `The API key of this turn was ${how}.`, { details }));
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
