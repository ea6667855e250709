import type { EachField } from '../../../common/columns.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Run } from '../../../common/records/run.ts';
import { addedUse, type RunUse } from '../../../common/records/run-cost.ts';
import { guarded } from '../../../machine/log/log.ts';
import { cachedTokens } from '../../models/http/usage-tally.ts';
import { priceUsage } from '../../models/spend/price-usage.ts';
import type { Services } from '../../services.ts';
import type { Turn } from '../run/turn.ts';

const leastUsd = 1e-9;

/**
 * One attempt's part of its run's figures and of the agent's spending. Each attempt is priced on its own account as soon
 * as it has ended, so that neither a failover nor an end that cannot be stored loses money or counts it twice.
 */
export class AttemptBooking {
  readonly #before: Run | undefined;

  constructor(
    private readonly services: Pick<Services, 'log' | 'db' | 'runs' | 'catalog' | 'spend'>,
    private readonly turn: Turn,
  ) {
    this.#before = services.runs.get(turn.runId);
  }

  /** Keeps in the run what the attempt has used so far, and gives the cost. */
  note(usage: TokenUsage, modelCalls?: number): number {
    const { services, turn } = this;
    const before = this.#before;
    if (!before || (usage.inputTokens + usage.outputTokens === 0 && !usage.costUsd)) return 0;
    const { account, entry } = turn.route;
    const prior = services.catalog.priors.priorFor(entry.provider, entry.model);
    const { basis, usd, notionalUsd } = priceUsage({ account, usage, model: entry, prior });
    const used: EachField<RunUse> = {
      inputTokens: usage.inputTokens,
      outputTokens: usage.outputTokens,
      cachedTokens: cachedTokens(usage) || undefined,
      cacheWriteTokens: usage.cacheWriteTokens,
      modelCalls,
      costUsd: usd,
      notionalUsd,
      costBasis: basis,
    };
    services.runs.update(turn.runId, addedUse(before, used));
    return usd ?? 0;
  }

  end(usage: TokenUsage, modelCalls?: number): void {
    const { services, turn } = this;
    services.db.tx(() => {
      const amount = this.note(usage, modelCalls);
      const { agent } = turn.work;
      const entry = { agentId: agent.id, amount, currency: 'USD', kind: 'tokens', ref: turn.runId } as const;
      guarded(services.log, 'recordSpend failed', () => services.spend.record(entry), { runId: turn.runId });
    });
  }
}

/** At the start: books what the attempts had cost that the end of the last process cut off. */
export function bookCutRuns({ runs, spend, log }: Pick<Services, 'runs' | 'spend' | 'log'>, runIds: readonly string[]) {
  for (const runId of runIds) {
    guarded(log, 'cost of a cut run not booked', () => {
      const { agentId = '', costUsd = 0 } = runs.get(runId) ?? {};
      const amount = costUsd - spend.booked(agentId, runId);
      if (amount > leastUsd) spend.record({ agentId, amount, currency: 'USD', kind: 'tokens', ref: runId });
    });
  }
}
