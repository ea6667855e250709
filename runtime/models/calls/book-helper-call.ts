import { systemId } from '../../../common/ids.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { priceUsage } from '../../turns/pricing/price-usage.ts';

export interface HelperUsage {
  account: Account;
  route: Pick<Route, 'modelId'>;
  usage: TokenUsage;
}

export interface RunnerOptions {
  /** The limit of one call. */
  timeoutMs?: number;
  /** For a caller that books the cost itself, such as to the agent it works for. Nothing else is booked then. */
  onUsage?(used: HelperUsage): void;
}

/** Books what one attempt cost, whether it answered or not. */
export function bookHelperCall(services: Services, { onUsage }: RunnerOptions, purpose: string, used: HelperUsage) {
  const { catalog, spend, log } = services;
  guarded(log, 'helper call not booked', () => {
    if (onUsage) return onUsage(used);
    const model = catalog.get(used.route.modelId);
    const prior = model && catalog.priors.priorFor(model.provider, model.model);
    const { usd = 0 } = priceUsage({ ...used, model, prior });
    const ref = `${purpose} · ${used.route.modelId}`;
    spend.record({ agentId: systemId, amount: usd, currency: 'USD', kind: 'tokens', ref });
  });
}
