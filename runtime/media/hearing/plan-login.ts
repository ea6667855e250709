import { dropUndefined } from '../../../common/columns.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { billingClass } from '../../../common/models/accounts/billing-class.ts';
import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import type { Account } from '../../../common/records/account.ts';
import type { PlanLoginToken } from '../../../common/records/hearing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { tokenExpiry } from '../../models/accounts/sign-ins/homes/login-files.ts';
import type { CodexAuth } from '../../models/helper-calls/lean/plan-token.ts';
import { planTokenOf, refreshPlanLogin } from '../../models/helper-calls/lean/plan-token.ts';
import type { Services } from '../../services.ts';

const leastLifeMs = minuteMs;
const assumedLifeMs = 10 * minuteMs;

/** The ChatGPT plan login that dictation goes through. */
export function planLoginAccount(services: Services): Account | undefined {
  const usable = planLogins(services).filter(isWorthTrying);
  return usable.find(({ state }) => state === 'ok') ?? usable[0];
}

/** Why there is none, for the log. */
export function planLoginMissing(services: Services): string {
  const logins = planLogins(services);
  if (logins.some(({ enabled, state }) => enabled && state === 'needs_login')) return 'needs_login';
  return logins.length > 0 ? 'disabled' : 'no_plan_login';
}

export async function requirePlanToken(services: Services, account: Account): Promise<CodexAuth> {
  return (await planTokenOf(services, account)) ?? throwUnavailable('The ChatGPT plan login has no usable token here.');
}

/** A token that is good for a minute at least. */
export async function planLoginToken(services: Services, fresh: boolean, now: number): Promise<PlanLoginToken> {
  const account = planLoginAccount(services) ?? throwUnavailable('No ChatGPT plan login is signed in here.');
  const expiryOf = ({ token }: CodexAuth) => tokenExpiry(token) ?? now + assumedLifeMs;
  const isExpiring = (login: CodexAuth) => expiryOf(login) - now < leastLifeMs;
  if (fresh && !(await refreshPlanLogin(services, account))) {
    throwUnavailable('The ChatGPT plan login could not be refreshed here.');
  }
  let login = await requirePlanToken(services, account);
  if (!fresh && isExpiring(login) && (await refreshPlanLogin(services, account))) {
    login = await requirePlanToken(services, account);
  }
  if (isExpiring(login)) throwUnavailable('The ChatGPT plan login here has expired.');
  return dropUndefined({ token: login.token, accountId: login.accountId, expiresAt: expiryOf(login) });
}

function planLogins({ accounts }: Services): Account[] {
  return accounts
    .list()
    .filter((account) => account.provider === 'codex' && billingClass(account) === 'plan')
    .sort((a, b) => a.priority - b.priority);
}
