import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { asObject, isDeeperThan } from '../../../common/json.ts';
import { isWrittenForOthers, makesAnew } from '../../../common/methods/changing-methods.ts';
import { type CallerScope, callingRunId, isWindow } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { askedByMember } from '../../sync/members/company-room.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';
import { inTurnOf } from '../../turns/input/in-turn-of.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { runAsCaller } from '../../visibility/caller.ts';
import { partnersPage } from '../../visibility/partners-page.ts';
import type { RpcContext } from './rpc-context.ts';
import type { RpcRegistry } from './rpc-registry.ts';
import { ruleRefusal } from './rpc-rule.ts';

const maxMethodName = 80;
/** Parameters are copied, compared and written recursively further in. */
const maxParamsDepth = 200;

/** The parameters in which they name a chat, line, task, agent or person. */
const namingRecords = [
  'id',
  'ids',
  'conversationId',
  'messageId',
  'parentId',
  'agentIds',
  'people',
  'add',
  'to',
  'successorId',
];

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

/**
 * On a PC that was removed from the company, it would look done and reach nobody. On a member's, only what is the company's
 * is closed.
 */
function refuseInClosedCompany(services: Services, method: string, params: unknown): void {
  const { workStop } = services;
  if (!isWrittenForOthers(method) || !workStop.isRemoved) return;
  const named = namingRecords.flatMap((name) => asObject(params)[name]);
  if (!workStop.isClosed && !named.some((id) => typeof id === 'string' && isClosedHere(services, id))) return;
  const text =
    'This PC was removed from the company, so nobody would get what you write here. You can still read and export everything.';
  throw new OstrelError('conflict', text, { details: { method } });
}

/** What they make is counted where it is made. Notes save themselves while they write, and leave no line. */
const countedElsewhere = ['messages.send', 'notes.save'];

/**
 * What a colleague changes for others leaves a line in a chat, and may set an agent to work. Before anything is done: half a
 * change would be worse than none.
 */
function refuseManyChanges(services: Services, scope: CallerScope, method: string): void {
  const changes = isWrittenForOthers(method) && !makesAnew(method) && !countedElsewhere.includes(method);
  if (scope.kind === 'person' && changes) refuseFlood(services, scope.personId, 'changes');
}
