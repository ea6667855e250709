import { OstrelError } from '../../../../common/errors.ts';
import { isOutOfReach } from '../../../../common/models/accounts/blocked.ts';
import { isLocalProvider, providerName, staysNearby } from '../../../../common/models/providers.ts';
import type { Weighing } from '../ladder/weighing.ts';
import type { Bond } from '../policy/bond.ts';
import { namedModelWhy } from './named-model-why.ts';
import { earliestUnblock } from './waits.ts';

/** The chosen model cannot run, and the person has not allowed another. The details say which, for whoever asks them. */
export function boundFailure(weighing: Weighing, bond: Bond): OstrelError {
  const { pool, request } = weighing;
  const { by, modelId, model } = bond;
  const chosen = {
    pick: 'which was picked for this',
    agent: `the model of ${request.agent.name}`,
    settings: 'the Work model in Settings',
  }[by];
  const stopped = model && pool.access.enabledFor(model).find(({ state }) => state === 'unreachable');
  const server = stopped && (isLocalProvider(stopped.provider) ? providerName(stopped.provider) : stopped.label);
  const isAway = stopped && isOutOfReach(stopped);
  const why = server
    ? `${server} ${isAway ? 'cannot be reached' : 'is not running'}`
    : ((model ? undefined : unlistedWords(weighing, modelId)) ?? namedModelWhy(weighing, model, { settled: true }));
  const block = model && earliestUnblock(pool.access, [model]);
  return new OstrelError(
    'unavailable',
    `${model?.name ?? modelId.slice(modelId.indexOf(':') + 1)}, ${chosen}, cannot run now: ${why}.`,
    {
      details: { bound: { by, modelId } },
      retryAfterMs: block && block.until - pool.access.now,
    },
  );
}

/** For a model that its connected server or service has no more. */
function unlistedWords({ pool }: Weighing, modelId: string): string | undefined {
  const connection = modelId.slice(0, Math.max(0, modelId.indexOf(':')));
  const account = pool.access.accounts.find(({ id, provider }) => id === connection || provider === connection);
  if (!account?.enabled) return undefined;
  return staysNearby(account)
    ? `${account.label} no longer has it. Download or load it there, or choose another model`
    : `${account.label} no longer offers it. Choose another model`;
}
