import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwNotFound } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { orderedAccounts, weeklyReset } from '../../../../common/models/accounts/account-order.ts';
import { blockedUntil } from '../../../../common/models/accounts/blocked.ts';
import { billingHoldText, brokenText } from '../../../../common/models/accounts/hold-text.ts';
import { quotaLeftPercent } from '../../../../common/models/accounts/usage-windows.ts';
import type { Account } from '../../../../common/records/account.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';

export const updateAccountTool = defineTool({
  name: 'accounts.update',
  description:
    'Shows the model accounts in the order routing uses them, with what runs on each now; with accountId it pauses or resumes one (enabled) or prefers it (lower priority runs first among plans whose week resets at the same time). Never touches sign-ins or keys.',
  fields: {
    accountId: is.text(80).schema({ minLength: 1 }).maybe().about('Without it: only the order.'),
    priority: is.integer(-10_000, 10_000).maybe(),
    enabled: is.boolean.maybe().about('false pauses it until switched on again.'),
  },
  category: 'account',
  does: 'changes',
  shows: 'inside',
  needs: { gate: 'accounts', byOt: ['accounts.update'] },
  refusedNow: inOwnTurn(({ services }, { accountId, priority, enabled }) => {
    if (!accountId) return undefined;
    if (!services.accounts.get(accountId)) {
      return `No account "${accountId}". The accounts:\n${accountOrderText(services)}`;
    }
    const isNothing = priority === undefined && enabled === undefined;
    return isNothing ? 'Name priority or enabled to change; without accountId I only show the order.' : undefined;
  }),
  describe: ({ accountId, enabled }) =>
    reversibleEffect(
      accountId
        ? `${enabled === false ? 'Pause' : 'Change'} account ${accountId}`
        : 'Show the order of the model accounts',
      'accounts',
    ),
  run({ accountId, priority, enabled }, { services }) {
    const withOrder = (text: string) => `${text}\n${accountOrderText(services)}`;
    if (!accountId) return withOrder('The order routing uses (first runs first):');
    const account = services.accounts.get(accountId) ?? throwNotFound('Account');
    try {
      services.accounts.update(accountId, dropUndefined({ priority, enabled }));
    } catch (error) {
      return errorResult(`${cleanName(account.label)} could not be changed: ${cutText(errorText(error), 200)}`);
    }
    return withOrder('Changed. The order routing uses now:');
  },
});

/** One line for each provider, with its accounts in the order in which routing tries them. */
function accountOrderText(services: Services): string {
  const accounts = services.accounts.list();
  const running = services.turns.accountsInUse();
  const [now, zone] = [services.clock.now(), personZone(services)];
  const ordered = orderedAccounts(accounts, now);
  const lineOf = (provider: string) => {
    const own = ordered.filter((account) => account.provider === provider);
    const entries = own.map((account, index) => {
      const moment = { now, zone, turns: running.get(account.id) ?? 0 };
      const told = Object.values(facts).flatMap((fact) => (typeof fact === 'function' && fact(account, moment)) || []);
      return `${index + 1}. ${cleanName(account.label)} (${account.id}) – ${told.join(', ')}`;
    });
    return `${provider}: ${entries.join('; ')}`;
  };
  return [...new Set(accounts.map(({ provider }) => provider))].map(lineOf).join('\n');
}

type Fact = (account: Account, moment: { now: number; zone: string; turns: number }) => string | false;

/** What agents read of each field of an account, in this order, behind its name. */
const facts: Record<keyof Account | 'running', 'unsaid' | 'in its name' | 'in its state' | Fact> = {
  id: 'in its name',
  provider: 'in its name',
  label: 'in its name',
  state: (account, { now, zone }) => (account.enabled ? stateText(account, now) : billingHoldText(account, now, zone)),
  enabled: 'in its state',
  hold: 'in its state',
  coolingUntil: 'in its state',
  checkMessage: 'in its state',
  extraUsage: 'in its state',
  limits(account, { now }) {
    const left = quotaLeftPercent(account.limits, now);
    const reset = weeklyReset(account, now);
    return joined(', ', [
      left !== undefined && `${Math.round(left)} % left`,
      Number.isFinite(reset) && `week resets ${relativeIn(reset - now)}`,
    ]);
  },
  running: (_, { turns }) => turns > 0 && `running now · ${countOf(turns, 'turn', 'turns')}`,
  priority: ({ priority }) => `priority ${priority}`,
  auth: 'unsaid',
  home: 'unsaid',
  baseUrl: 'unsaid',
  secretId: 'unsaid',
  envVar: 'unsaid',
  plan: 'unsaid',
  email: 'unsaid',
  who: 'unsaid',
  credits: 'unsaid',
  detected: 'unsaid',
  createdAt: 'unsaid',
  thisPcOnly: 'unsaid',
  ownServer: 'unsaid',
  checkedAt: 'unsaid',
  deviceId: 'unsaid',
  planVoice: 'unsaid',
};

function stateText(account: Account, now: number): string {
  const broken = brokenText(account);
  if (broken) return broken;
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
