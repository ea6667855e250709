import { orderedAccounts, weeklyReset } from '../../../../common/models/accounts/account-order.ts';
import { blockedUntil } from '../../../../common/models/accounts/blocked.ts';
import { billingHoldText } from '../../../../common/models/accounts/hold-text.ts';
import { quotaLeftPercent } from '../../../../common/models/accounts/usage-windows.ts';
import type { Account } from '../../../../common/records/account.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';

/** One line for each provider, with its accounts in the order in which routing tries them. */
export function accountOrderText(services: Services): string {
  const accounts = services.accounts.list();
  const running = services.turns.accountsInUse();
  const ordered = orderedAccounts(accounts, services.clock.now());
  const lineOf = (provider: string) => {
    const own = ordered.filter((account) => account.provider === provider);
    const entries = own.map(
      (account, index) =>
        `${index + 1}. ${cleanName(account.label)} (${account.id}) – ${facts(services, account, running.get(account.id))}`,
    );
    return `${provider}: ${entries.join('; ')}`;
  };
  return [...new Set(accounts.map(({ provider }) => provider))].map(lineOf).join('\n');
}

function facts(services: Services, account: Account, turns = 0): string {
  const now = services.clock.now();
  const left = quotaLeftPercent(account.limits, now);
  const reset = weeklyReset(account, now);
  return [
    account.enabled ? stateText(account, now) : billingHoldText(account, now, personZone(services)),
    left !== undefined && `${Math.round(left)} % left`,
    Number.isFinite(reset) && `week resets ${relativeIn(reset - now)}`,
    turns > 0 && `running now · ${countOf(turns, 'turn', 'turns')}`,
    `priority ${account.priority}`,
  ]
    .filter(Boolean)
    .join(', ');
}

function stateText(account: Account, now: number): string {
  const until = blockedUntil(account, now);
  if (until) return `waits, free again ${relativeIn(until - now)}`;
  return account.state === 'error' && account.checkMessage ? `error: ${account.checkMessage}` : account.state;
}

function relativeIn(ms: number): string {
  const minutes = Math.max(1, Math.round(ms / minuteMs));
  if (minutes < 60) return `in ${minutes} min`;
  const hours = Math.round(minutes / 60);
  return hours < 48 ? `in ${hours} h` : `in ${Math.round(hours / 24)} days`;
}
