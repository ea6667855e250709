import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { paidUseCause } from '../../../common/models/accounts/paid-use.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Route } from '../../../common/records/route.ts';
import { helperDeadline } from '../../../common/time/time-limit.ts';
import type { Services } from '../../services.ts';
import { accountErrorKind } from '../accounts/marks/account-error-kind.ts';
import type { RunnerOptions } from './book-helper-call.ts';
import { bookHelperCall } from './book-helper-call.ts';
import { markFailedAccounts } from './mark-failed-accounts.ts';
import { pastRefusedModels } from './past-refused-models.ts';
import { routeRuntimePrompt } from './route-runtime-prompt.ts';
import { runHelperCall } from './run-helper-call.ts';

export interface StructuredRequest {
  /** A word for routing, the log and the books. */
  purpose: string;
  system: string;
  prompt: string;
  /** Of the answer. */
  schema?: JsonSchema;
  signal?: AbortSignal;
  effort?: Effort;
  deadlineMs?: number;
  temperature?: number;
  /** False: never paid use, whatever the setting says. */
  allowPaid?: boolean;
  /** Ids of stored files. Only a lean call shows them to its model. */
  files?: string[];
}

export interface StructuredAnswer {
  text: string;
  structured?: unknown;
  /** The catalog's id of the model. */
  by: string;
  effort?: Effort;
  /** The levels that the model offers. */
  efforts?: Effort[];
  usage?: TokenUsage;
}

export type StructuredRunner = (request: StructuredRequest) => Promise<StructuredAnswer>;

/**
 * The runtime's own short call: routed, run without tools, and tried once more when the account failed. The details of
 * its error say `answered` when a model did its work, though to no use: asked again, it would be paid again.
 */
export function structuredRunner(services: Services, options: RunnerOptions): StructuredRunner {
  return async (request) => {
    const { purpose, schema, effort, allowPaid } = request;
    const signal = helperDeadline(options.timeoutMs, request.signal, request.deadlineMs);
    const paidIds = allowPaid === false ? paidAccountIds(services) : [];
    const routeWithout = (exclude: string[]) =>
      routeRuntimePrompt(
        services,
        purpose,
        { ...options.bound, needs: schema && { structured: true }, exclude },
        effort,
      );
    const callOn = (route: Route) => attemptCall(services, options, route, { ...request, signal });

    let last = await pastRefusedModels(async () => callOn(await routeWithout(paidIds)));
    if (last.failure && !signal.aborted) {
      const failed = `${last.entry.id} (${last.failure})`;
      const other = await routeWithout([...paidIds, ...last.accountIds]).catch(() => undefined);
      if (other && !last.accountIds.includes(other.accountId) && !signal.aborted) {
        last = await callOn(other);
        if (last.result.stop === 'done')
          services.log.info('helper call answered by another way', { purpose, failed, by: other.modelId });
      }
    }
    const { result, entry } = last;
    const { text, structured, usage, stop, error } = result;
    if (stop !== 'done') {
      const details = { answered: !last.failure && (usage?.outputTokens ?? 0) > 0 };
      throw new OstrelError('internal', `structured runner: ${error?.message ?? stop} (${entry.id})`, { details });
    }
    return dropUndefined({ text, structured, by: entry.id, effort: last.effort, efforts: entry.efforts, usage });
  };
}

function paidAccountIds({ accounts, clock }: Services): string[] {
  return accounts.list().flatMap((account) => (paidUseCause(account, clock.now()) ? account.id : []));
}

/** `accountIds`: the account and its key twins, which a `failure` takes out of routing together. */
async function attemptCall(
  services: Services,
  options: RunnerOptions,
  route: Route,
  { purpose, system, prompt, schema, signal, temperature, allowPaid }: StructuredRequest & { signal: AbortSignal },
) {
  const [account, entry] = [services.accounts.get(route.accountId), services.catalog.get(route.modelId)];
  if (!account || !entry) throw new Error('structured runner: routed account/model vanished');
  const { effort } = route;
  const result = await runHelperCall(
    services,
    route.engine,
    { account, model: entry.model, effort },
    { system, input: [{ type: 'text', text: prompt }], schema, signal, temperature, allowPaid },
  );
  if (result.usage) bookHelperCall(services, options, purpose, { account, route, usage: result.usage });
  const accountIds = markFailedAccounts(services, options, account, entry.model, result);
  return { result, entry, effort, failure: accountErrorKind(result), accountIds };
}
