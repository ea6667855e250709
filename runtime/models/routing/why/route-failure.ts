import { OstrelError } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { isOutOfReach } from '../../../../common/models/accounts/blocked.ts';
import { paidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import { categoryWords } from '../../../../common/models/work-categories.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { Weighing } from '../ladder/weighing.ts';
import type { Capability } from '../pool/candidate-pool.ts';
import { accountsSummary } from './accounts-summary.ts';
import { earliestFreeRun, earliestUnblock, shortPause } from './waits.ts';

export const noModelText = 'No model is connected. Add an account in Settings → Models.';

const lackingTexts: Record<Capability, string> = {
  vision: 'No connected model can read images.',
  computerUse: 'No connected model supports computer use.',
  structured: 'No connected model supports structured answers.',
};

/** Waiting does not help: somebody has to set something up. */
export function setupError(message: string, details?: JsonObject): OstrelError {
  return new OstrelError('unavailable', message, { details: { ...details, setup: true } });
}

/** Nothing is offered. What a connected account lacks, or its service refuses, says more than that. */
export function noModelError(accounts: readonly Account[], models: readonly CatalogModel[]): OstrelError {
  const away = accounts.find(isOutOfReach);
  const refused = models.find((model) => model.refused);
  const [refusal] = Object.values(refused?.refused ?? {});
  const empty = accounts.find(({ enabled, state, checkMessage }) => enabled && state === 'error' && checkMessage);
  const why =
    (away && `${away.label} cannot be reached right now.`) ??
    (refused && `${refused.name} cannot run now: ${refusal}.`) ??
    (empty && `${empty.label}: ${empty.checkMessage}`);
  return new OstrelError('unavailable', why ?? noModelText);
}

/** Names the first demand that left no model. */
export function routeFailure(weighing: Weighing): OstrelError {
  const { pool, request, scoring } = weighing;
  const { connected, capable, suitable, bounded } = pool.sets();
  if (connected.length === 0) {
    return request.exclude?.length
      ? new OstrelError('unavailable', 'No other model is available right now.')
      : noModelError(pool.access.accounts, pool.index.models);
  }
  if (capable.length === 0) {
    const need = (['vision', 'computerUse', 'structured'] as const).find((name) => request.needs?.[name]) ?? 'vision';
    return setupError(lackingTexts[need], { need });
  }
  if (suitable.length === 0)
    return setupError(`No connected model is suitable for ${categoryWords(scoring.category)}.`);
  if (bounded.length === 0) return setupError(`No connected model fits the model policy of ${request.agent.name}.`);
  return noAccountError(weighing, bounded);
}

function noAccountError({ pool: { access }, services }: Weighing, models: CatalogModel[]): OstrelError {
  const { now } = access;
  const summary = accountsSummary(access, models, personZone(services));
  const locked = models.flatMap((model) => access.lockedFor(model));
  if (locked[0]) {
    const quotaWait = locked.some(({ account, cause }) => !account.credits && cause.startsWith('extra_usage'));
    return paidUseOffError(
      `no plan or local model can run this now${summary && ` (${summary})`}`,
      { purpose: 'turn', cause: locked[0].cause, ...(quotaWait && { quotaWait }) },
      (earliestFreeRun(access, models) ?? now) - now,
    );
  }
  const block = earliestUnblock(access, models);
  const general =
    block && shortPause(block, now)
      ? 'Every account that can run a suitable model is paused for a few minutes after a provider error.'
      : 'Every account that can run a suitable model is limited right now.';
  return new OstrelError('unavailable', summary || general, {
    retryAfterMs: block && block.until - now,
  });
}
