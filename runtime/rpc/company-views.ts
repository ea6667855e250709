import { dropUndefined } from '../../common/columns.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../common/json.ts';
import { type AskedMethod, fateOnMembersPc } from '../../common/methods/changing-methods.ts';
import type { Agent } from '../../common/records/agent.ts';
import { callingAgentId, isAgentOrScript } from '../../common/rpc.ts';
import type { RpcContext } from '../server/rpc/rpc-context.ts';
import type { RpcVariant } from '../server/rpc/rpc-registry.ts';
import type { Services } from '../services.ts';
import { askCompany } from '../sync/members/ask-company.ts';
import { onceTaken } from '../sync/members/await-taken.ts';
import { holdsChange } from '../sync/members/taken-tasks.ts';
import { companysAgentError, worksForCompany } from '../visibility/company-agents.ts';
import { originOf } from '../visibility/company-chats.ts';

/** They name people whom only the company knows, so they wait for a record that it has yet to take up. */
const forColleagues = ['tasks.give', 'chats.members'];

/** Their handlers ask the company themselves, for agents' tools too. */
const askThemselves = ['notes.get', 'notes.save'];

/**
 * On a member's PC, what the member asks of a record of the company takes the way that `fateOnMembersPc` names. Agents and
 * scripts there have no word in it: what would stand on this PC alone is refused to them.
 */
export function onCompanyViews(method: string, handler: RpcVariant): RpcVariant {
  const fate = fateOnMembersPc(method);
  if (fate !== 'held' && fate !== 'asked' && fate !== 'never') return handler;
  return (sent, context) => {
    const { services, scope } = context;
    const params = (sent ?? {}) as JsonObject;
    // Once this PC was removed, what it has of the company is all there is: its person may tidy it up.
    if (services.workStop.isRemoved) return handler(sent, context);
    if (fate === 'never') refuseOnView(context, method, params);
    if (scope.kind === 'person') return handler(sent, context);
    const pcId = companyPcFor(services, params);
    const isAsked = fate === 'asked' || (fate === 'held' && !holdsChange(services, method, params));
    if (isAgentOrScript(scope)) {
      const { assigneeKind, assigneeId } = services.tasks.repo.get(asText(params.id)) ?? {};
      const isItsOwn = assigneeKind === 'agent' && assigneeId === callingAgentId(scope);
      if (pcId && isAsked && !isItsOwn && !askThemselves.includes(method)) throw companysError(method);
      return handler(sent, context);
    }
    // What of it was pasted counts for the member's own agents alone, and an older PC refuses what it does not know.
    const { pasted: _, ...asked } = params;
    const ask = (pc: string) =>
      askCompany(services, pc, method as AskedMethod, asked).then((answer) =>
        method.startsWith('tasks.') && isPlainObject(answer) ? withTasksAsHere(services, answer) : answer,
      );
    if (pcId && isAsked) return ask(pcId);
    if (!forColleagues.includes(method) || !services.pcs.hasEmployer()) return handler(sent, context);
    return onceTaken(services, asText(params.id)).then((pc) => (pc ? ask(pc) : handler(sent, context)));
  };
}

/** Has the company stop what its agents do in that chat, as this member. */
export async function stopAtCompany({ services, scope }: RpcContext, chatId = '', agentId?: string): Promise<void> {
  const pcId = originOf(services, 'conversations', chatId);
  if (!pcId || isAgentOrScript(scope)) throw companysError('messages.stop');
  await askCompany(services, pcId, 'messages.stop', dropUndefined({ conversationId: chatId, agentId }));
}

function withTasksAsHere(services: Services, answer: JsonObject): JsonObject {
  if (!answer.tasks) return asListedHere(services, answer);
  return { ...answer, tasks: asObjects(answer.tasks).map((task) => asListedHere(services, task)) };
}

/** Each PC counts the changes of a task for itself, and the company does not know it for a view. */
function asListedHere(services: Services, task: JsonObject): JsonObject {
  const { rev = 0 } = services.tasks.repo.get(asText(task.id)) ?? {};
  const steps = asObjects(task.steps).map((step) => asListedHere(services, step));
  return { ...task, rev, ofCompany: true, ...(steps.length > 0 && { steps }) };
}

function refuseOnView({ services, scope }: RpcContext, method: string, params: JsonObject): void {
  const named = namedIn(params);
  // An agent changes those that work here, as by its tools.
  const isClosed = ({ id }: Agent) => !isAgentOrScript(scope) || worksForCompany(services, id);
  const agent = named.map((id) => services.agents.get(id)).find((one) => one?.ofCompany && isClosed(one));
  if (agent) throw companysAgentError(agent);
  const device = named.map((id) => services.pcs.store.get(id)).find((one) => one !== undefined);
  if (!companyPcFor(services, params) && !(device && services.pcs.isOnlyListed(device))) return;
  throw companysError(method);
}

export function companysError(method: string): OstrelError {
  const text = 'This belongs to the company you work for, which alone changes it.';
  return new OstrelError('forbidden', text, { details: { method } });
}

function namedIn({ id, agentId, successorId }: JsonObject): string[] {
  return [id, agentId, successorId].map(asText);
}

/** The PC through which the chat, line or task came that a call names; nothing when it names none of the company's. */
function companyPcFor(services: Services, params: JsonObject): string | undefined {
  const { id, messageId, conversationId, quest } = params;
  const { message, chat } = asObject(params.from);
  for (const named of [messageId, id, conversationId, message, chat, quest].map(asText)) {
    const chatId = services.chats.message(named)?.conversationId ?? named;
    const pcId = originOf(services, 'conversations', chatId) ?? originOf(services, 'tasks', named);
    if (pcId) return pcId;
  }
  return undefined;
}
