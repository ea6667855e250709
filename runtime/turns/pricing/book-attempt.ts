import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import { guarded } from '../../../machine/log/log.ts';
import { cachedTokens } from '../../models/http/usage-tally.ts';
import type { Services } from '../../services.ts';
import type { Turn } from '../run/turn.ts';
import { priceUsage } from './price-usage.ts';

/**
 * Adds one attempt to its run's figures and books its cost. Each attempt is priced on its own account as soon as it
 * has ended, so that neither a failover nor an end that cannot be stored loses money or counts it twice.
 */
export function bookAttempt(services: Services, { runId, route }: Turn, usage: TokenUsage, modelCalls?: number): void {
  const { runs, catalog, db, log } = services;
  const run = runs.get(runId);
  if (!run || (usage.inputTokens + usage.outputTokens === 0 && !usage.costUsd)) return;
  const { account, entry } = route;
  const prior = catalog.priors.priorFor(entry.provider, entry.model);
  const { basis, usd, notionalUsd } = priceUsage({ account, usage, model: entry, prior });
  db.tx(() => {
    runs.update(runId, {
      inputTokens: sum(run.inputTokens, usage.inputTokens),
      outputTokens: sum(run.outputTokens, usage.outputTokens),
      cachedTokens: sum(run.cachedTokens, cachedTokens(usage) || undefined),
      cacheWriteTokens: sum(run.cacheWriteTokens, usage.cacheWriteTokens),
      modelCalls: sum(run.modelCalls, modelCalls),
      costUsd: sum(run.costUsd, usd),
      notionalUsd: sum(run.notionalUsd, notionalUsd),
      costBasis: run.costUsd && !usd ? run.costBasis : basis,
    });
    const entry = { agentId: run.agentId, amount: usd ?? 0, currency: 'USD', kind: 'tokens', ref: runId } as const;
    guarded(log, 'recordSpend failed', () => services.spend.record(entry), { runId });
  });
}

function sum(a: number | undefined, b: number | undefined): number | undefined {
  return a === undefined || b === undefined ? (a ?? b) : a + b;
}
