import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { routingOf } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { Services } from '../../services.ts';

/** The decision API connection and model that answer small judgements, if one is set up and may be used. */
export function decisionRoute({
  settings,
  accounts,
  clock,
}: Services): { account: Account; model: string } | undefined {
  const chosen = settings.get();
  const isUsable = (account: Account) => account.provider === 'decision-api' && isWorthTrying(account);
  const isAuto = routingOf(chosen.routing, 'decision') === 'auto';
  for (const account of allowedAccounts(chosen, accounts.list().filter(isUsable), clock.now())) {
    const model = isAuto ? firstListedModel(chosen, account.id) : namedDecisionModel(chosen, account.id);
    if (model) return { account, model };
  }
  return undefined;
}

export function firstListedModel({ providers }: Settings, connectionId: string): string | undefined {
  const first = providers?.[connectionId]?.models?.[0];
  return typeof first === 'string' ? first : first?.id;
}

/** The Decisions model of the settings, when it is one of this connection. */
export function namedDecisionModel({ routing }: Settings, connectionId: string): string | undefined {
  const choice = routingOf(routing, 'decision');
  return choice.startsWith(`${connectionId}:`) ? choice.slice(connectionId.length + 1) : undefined;
}
