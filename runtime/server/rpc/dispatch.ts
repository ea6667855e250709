import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { isDeeperThan } from '../../../common/json.ts';
import { callingRunId, isWindow } from '../../../common/rpc.ts';
import { askedByMember } from '../../sync/members/company-room.ts';
import { inTurnOf } from '../../turns/input/in-turn-of.ts';
import { runAsCaller } from '../../visibility/caller.ts';
import { refuseManyChanges } from '../../visibility/counted-calls.ts';
import { partnersPage } from '../../visibility/partners-page.ts';
import { refuseInClosedCompany } from './closed-company.ts';
import type { RpcContext } from './rpc-context.ts';
import type { RpcRegistry } from './rpc-registry.ts';
import { ruleRefusal } from './rpc-rule.ts';

const maxMethodName = 80;
/** Parameters are copied, compared and written recursively further in. */
const maxParamsDepth = 200;

/** The one way from a request to its handler, whatever carried it. */
export async function dispatch(
  registry: RpcRegistry,
  method: unknown,
  params: unknown,
  context: RpcContext,
): Promise<unknown> {
  if (typeof method !== 'string' || method === '' || method.length > maxMethodName) {
    throw new OstrelError('bad_request', 'Invalid method name.');
  }
  const entry = registry.get(method);
  if (!entry) throw new OstrelError('not_found', 'Unknown method.', { details: { method } });
  const refusal = ruleRefusal(entry.rule, context.scope);
  if (refusal === 'insecure') {
    throw new OstrelError('forbidden', 'Open the HTTPS address to do this.', {
      details: { method, needsSecure: true },
    });
  }
  if (refusal) throw new OstrelError('forbidden', 'This device is not allowed to do that.', { details: { method } });
  refuseInClosedCompany(context.services, method, params);
  if (isDeeperThan(params, maxParamsDepth)) rejectParam('params', `JSON data at most ${maxParamsDepth} levels deep`);
  refuseManyChanges(context.services, context.scope, method);
  const page = isWindow(context.scope) ? partnersPage(context.services) : undefined;
  const handle = (given: unknown) =>
    page
      ? Promise.resolve(entry.handler(page.asked(method, given), context)).then((answer) => page.shown(method, answer))
      : entry.handler(given, context);
  const isColleague = context.scope.kind === 'person';
  const call = () => runAsCaller(context.scope, () => (isColleague ? askedByMember(params, handle) : handle(params)));
  const runId = callingRunId(context.scope);
  const work = () => (runId ? inTurnOf(context.services, runId, call) : call());
  return context.onlyOnce ? context.onlyOnce(work) : work();
}
