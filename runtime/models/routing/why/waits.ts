import { blockedUntil, coolingState, isOutOfReach, usableNow } from '../../../../common/models/accounts/blocked.ts';
import { latestQuotaReset } from '../../../../common/models/accounts/paid-use.ts';
import { latest } from '../../../../common/models/accounts/usage-windows.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { type AccountAccess, mayRunFree } from '../pool/account-access.ts';

/** `limited` tells a usage limit from a mere pause. */
interface AccountBlock {
  until: number;
  limited: boolean;
}

export function earliestBlock(blocks: readonly (AccountBlock | undefined)[]): AccountBlock | undefined {
  return blocks.filter((block) => block !== undefined).sort((a, b) => a.until - b.until)[0];
}

export function earliestUnblock(access: AccountAccess, models: readonly CatalogModel[]): AccountBlock | undefined {
  return earliestBlock(
    models.flatMap((model) =>
      access.enabledFor(model).map((account) => coolingState(account, access.now, model.model)),
    ),
  );
}

/** The rest after a provider's error. */
export function shortPause({ until, limited }: AccountBlock, now: number): boolean {
  return !limited && until - now <= 15 * minuteMs;
}

/** Now, or after a pause that is worth waiting for. Who has to sign in anew may not do so today. */
export function runsSoon(access: AccountAccess, model: CatalogModel): boolean {
  if (access.accountsFor(model).length > 0) return true;
  if (!access.mayRun(model)) return false;
  const block = earliestUnblock(access, [model]);
  if (block) return shortPause(block, access.now);
  // What has just failed this turn is tried again in the next.
  return access
    .enabledFor(model)
    .some((account) => isOutOfReach(account) || usableNow(account, access.now, model.model));
}

/** When one of the models can next run without costing extra. */
export function earliestFreeRun(access: AccountAccess, models: readonly CatalogModel[]): number | undefined {
  const { now } = access;
  const times = models.flatMap((model) =>
    access
      .enabledFor(model)
      .filter((account) => mayRunFree(account, now, model))
      .flatMap(
        (account) =>
          latest(blockedUntil(account, now, model.model), latestQuotaReset(account.limits, now, model.model)) ?? [],
      ),
  );
  return times.sort((a, b) => a - b)[0];
}
