import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { accountReady, coolingState, hasRefusedKey } from '../../../common/models/accounts/blocked.ts';
import { isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import { type AccountTrouble, closedAccount, silentService } from '../../../common/models/accounts/why-none-runs.ts';
import type { Account } from '../../../common/records/account.ts';
import type { HeldWork } from '../../../common/records/activity.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Bond } from '../../models/routing/policy/bond.ts';
import { shortPause } from '../../models/routing/why/waits.ts';
import type { Services } from '../../services.ts';

export interface NoRoute extends Omit<HeldWork, 'taskIds'> {
  /** The model that the person chose, and that only they may replace. */
  bound?: Pick<Bond, 'by' | 'modelId'>;
}

/** The router's refusal, with what the page needs to say what would help. */
export function noRouteOf({ accounts, clock }: Services, error: ErrorData): NoRoute {
  const now = clock.now();
  const bound = error.details?.bound as NoRoute['bound'];
  return dropUndefined({
    ...causeOf(error, accounts.list(), now),
    why: error.message,
    until: error.retryAfterMs === undefined ? undefined : now + error.retryAfterMs,
    bound,
  });
}

function causeOf(error: ErrorData, accounts: readonly Account[], now: number): AccountTrouble {
  if (isPaidUseOffError(error)) return { cause: 'paid' };
  // It names the model, and what that lacks; another account's trouble is no reason.
  if (error.details?.bound) return { cause: 'chosen' };
  if (error.details?.setup) return { cause: 'noModel' };
  const silent = silentService(accounts);
  if (silent) return silent;
  // One that is known to be broken rests too, and waiting does not mend it.
  const blocks = runnableAccounts(accounts)
    .filter((account) => accountReady(account) && !hasRefusedKey(account))
    .flatMap((account) => coolingState(account, now) ?? []);
  if (blocks.some((block) => shortPause(block, now) && block.until - now <= 5 * minuteMs)) return { cause: 'resting' };
  return closedAccount(accounts) ?? { cause: 'noModel' };
}
