import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { engineAccounts } from '../../../../common/models/accounts/account-order.ts';
import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { engineKindOf, isPlanProvider } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';

export const idleIntervalMs = 30 * minuteMs;
export const behindIntervalMs = 5 * minuteMs;
const unreachableIntervalMs = 15 * secondMs;

export interface Pace {
  working: boolean;
  /** A turn uses the account, or the next one would. */
  inFront: boolean;
  /** Failed checks in a row. */
  failures: number;
}

/** The accounts that are checked without being asked: plans for their usage, and servers until they answer again. */
export function isWatched(account: Account): boolean {
  const { enabled, provider, state } = account;
  return enabled && state !== 'needs_login' && (isPlanProvider(provider) || state === 'unreachable' || isDown(account));
}

export function checkIntervalMs(account: Account, { working, inFront, failures }: Pace): number {
  if (account.state === 'unreachable') return unreachableIntervalMs;
  if (isDown(account)) return backoffDelay(working ? 1 : failures + 1, backoffTable.work);
  if (!working) return idleIntervalMs;
  const frontMs = account.provider === 'codex' ? 15 * secondMs : minuteMs;
  return (inFront ? frontMs : behindIntervalMs) + (failures > 0 ? backoffDelay(failures, backoffTable.link) : 0);
}

/** A cooling endpoint is left alone until its rest is over. */
export function restsUntil(account: Account): number {
  return (isDown(account) && account.coolingUntil) || 0;
}

export function isFirstCandidate(account: Account, accounts: readonly Account[], now: number): boolean {
  const engine = engineKindOf(account.provider);
  return !!engine && engineAccounts(accounts, engine, now)[0]?.id === account.id;
}

/** An endpoint brings no usage readings, so only a check can end its error or its cooling. */
function isDown({ state, provider }: Account): boolean {
  return (state === 'error' || state === 'cooling') && !isCliProvider(provider);
}
