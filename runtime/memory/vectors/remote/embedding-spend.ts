import { attempt } from '../../../../common/attempt.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { priceUsage } from '../../../models/spend/price-usage.ts';
import type { ModelEndpoint } from '../../../models/uses/embedding-route.ts';
import type { Services } from '../../../services.ts';
import type { EmbeddingUsage } from './remote-embedder.ts';

const leastBookedUsd = 0.01;
const notBooked = 'embedding cost not booked';

/** One call costs a tiny fraction of a cent, so the costs are added up by model and booked a cent at a time. */
export class EmbeddingSpend {
  readonly #totals = new Map<string, number>();

  constructor(private readonly services: Services) {}

  add({ accountId, provider, model }: ModelEndpoint, { tokens, costUsd }: EmbeddingUsage): void {
    const { accounts, catalog, log } = this.services;
    guarded(log, notBooked, () => {
      const { usd = 0 } = priceUsage({
        account: accounts.require(accountId),
        usage: { inputTokens: tokens, outputTokens: 0, costUsd },
        model: attempt(() => catalog.get(`${provider}:${model}`)),
        prior: catalog.priors.priorFor(provider, model),
      });
      if (!(usd > 0)) return;
      const total = (this.#totals.get(model) ?? 0) + usd;
      this.#totals.set(model, total);
      if (total >= leastBookedUsd) this.#book(model, total);
    });
  }

  flush(): void {
    for (const [model, total] of this.#totals) this.#book(model, total);
  }

  #book(model: string, usd: number): void {
    const { spend, log } = this.services;
    this.#totals.delete(model);
    const amount = Math.round(usd * 1e6) / 1e6;
    guarded(log, notBooked, () =>
      spend.record({ agentId: 'embeddings', amount, currency: 'USD', kind: 'tokens', ref: `embedding:${model}` }),
    );
  }
}
