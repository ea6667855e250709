import { systemId } from '../../../common/ids.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Route } from '../../../common/records/route.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { priceUsage } from '../spend/price-usage.ts';
import type { WordsBound } from './bound-words.ts';

export interface HelperUsage {
  account: Account;
  route: Pick<Route, 'modelId'>;
  usage: TokenUsage;
}

export interface RunnerOptions {
  /** The limit of one call. */
  timeoutMs?: number;
  /** Its failures cool no account, so that no turn has to wait for them. */
  neverCools?: boolean;
  /** Where the words that it carries may go. */
  bound: WordsBound;
  /** For a caller that books the cost itself, such as to the agent it works for. Nothing else is booked then. */
  onUsage?(used: HelperUsage): void;
}

/** What is billed, in US dollars. */
export function helperCost({ catalog }: Pick<Services, 'catalog'>, used: HelperUsage): number {
  const model = catalog.get(used.route.modelId);
  const prior = model && catalog.priors.priorFor(model.provider, model.model);
  return priceUsage({ ...used, model, prior }).usd ?? 0;
}

/** Books what one attempt cost, whether it answered or not. */
export function bookHelperCall(
  services: Pick<Services, 'log' | 'catalog' | 'spend'>,
  { onUsage }: Pick<RunnerOptions, 'onUsage'>,
  purpose: string,
  used: HelperUsage,
) {
  const { spend, log } = services;
  guarded(log, 'helper call not booked', () => {
    if (onUsage) return onUsage(used);
    const ref = `${purpose} · ${used.route.modelId}`;
    spend.record({ agentId: systemId, amount: helperCost(services, used), currency: 'USD', kind: 'tokens', ref });
  });
}
