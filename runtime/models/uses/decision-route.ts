import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { routingOf } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Services } from '../../services.ts';

/** The decision API connection and model that answer small judgements, if one is set up and may be used. */
export function decisionRoute({
  settings,
  accounts,
  clock,
}: Services): { account: Account; model: string } | undefined {
  const { routing, providers } = settings.get();
  const isUsable = ({ provider, enabled, state }: Account) =>
    provider === 'decision-api' && enabled && state !== 'needs_login' && state !== 'disabled';
  const choice = routingOf(routing, 'decision');
  for (const account of allowedAccounts({ routing }, accounts.list().filter(isUsable), clock.now())) {
    const first = providers?.[account.id]?.models?.[0];
    const named = choice.startsWith(`${account.id}:`) ? choice.slice(account.id.length + 1) : undefined;
    const model = choice === 'auto' ? (typeof first === 'string' ? first : first?.id) : named;
    if (model) return { account, model };
  }
  return undefined;
}
