import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { accountReady, coolingState } from '../../../common/models/accounts/blocked.ts';
import { isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import { isLocalProvider, providerName } from '../../../common/models/providers.ts';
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
  const paid = isPaidUseOffError(error);
  const runnable = paid || error.details?.setup ? [] : runnableAccounts(accounts.list());
  // One that is known to be broken rests too, and waiting does not mend it.
  const blocks = runnable.filter(accountReady).flatMap((account) => coolingState(account, now) ?? []);
  const stopped = runnable.find(({ state }) => state === 'unreachable');
  const refused = runnable.find(({ state, auth }) => state === 'needs_login' && auth !== 'cli');
  return dropUndefined({
    why: error.message,
    until: error.retryAfterMs === undefined ? undefined : now + error.retryAfterMs,
    paid: paid || undefined,
    busy: blocks.some((block) => shortPause(block, now) && block.until - now <= 5 * minuteMs) || undefined,
    notRunning: stopped && (isLocalProvider(stopped.provider) ? providerName(stopped.provider) : stopped.label),
    keyRefused: refused?.label,
    bound: error.details?.bound as NoRoute['bound'],
  });
}
