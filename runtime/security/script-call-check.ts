import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import { permissionLabels } from '../../common/security/security-settings.ts';
import { isClosedStatus } from '../../common/tasks/task-state.ts';
import { capitalized } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import { personName } from '../visibility/member-names.ts';
import type { CheckedCall } from './agent-call-check.ts';
import { type CallRule, type NeedOfCall, needOfCall } from './agent-need.ts';
import { agentSessionOf } from './agent-session.ts';
import { noAgentRefusal, personOnlyRefusal } from './call-refusals.ts';
import { checkOthersChats } from './others-chats.ts';

/** A script's line may go into private chats too, and is marked as a script's. */
export const posting = ['messages.send', 'messages.schedule', 'chats.connectExternal'];

/** For the runtimes of other companies on this PC, which call without a name. */
const betweenCompanies = ['companies.tool', 'companies.remove', 'companies.export'];

/**
 * A caller that names no agent has the fewest rights: it may be an agent that left its name out, and there is nobody
 * for whom the app could ask the person.
 */
export function checkScriptCall(
  method: string,
  { agent, script }: CallRule,
  params: JsonObject,
  { scope, services }: Pick<CheckedCall, 'scope' | 'services'>,
): void {
  if (method === 'security.saveTrustAgreement') agentSessionOf({ scope, services });
  if (scope.kind === 'owner' && scope.page && betweenCompanies.includes(method))
    forbid(`A page that an agent wrote has no use of ${method}.`);
  const person = personName(services);
  const need = needOfCall(agent, params);
  const isOpen = typeof script === 'function' ? script(params) : script;
  if (!isOpen || (script === 'settings' && isHeld(services, need))) forbid(closedText(method, need, person));
  if (!posting.includes(method)) checkOthersChats(services, undefined, method, params);
  else if (answersAsk(services, params)) forbid(personOnlyRefusal(method, person));
  else if (isAmongColleagues(services, params))
    forbid(`${capitalized(person)} is not in this chat, so no script posts there.`);
}

function isHeld({ security }: Pick<Services, 'security'>, need: NeedOfCall): boolean {
  if (need === 'open') return false;
  if (need === 'person' || need === 'person-secure') return true;
  const step = typeof need === 'string' ? { capability: need } : need;
  return security.check({ ...step, agentId: '', runId: undefined }) !== 'open';
}

function closedText(method: string, need: NeedOfCall, person: string): string {
  const named = typeof need === 'string' ? need : need.capability;
  if (named === 'person' || named === 'person-secure') return personOnlyRefusal(method, person);
  return noAgentRefusal(named === 'open' ? method : permissionLabels[named], person);
}

/** The person's reply to the line of an ask is its answer. */
function answersAsk({ tasks }: Pick<Services, 'tasks'>, { replyTo }: JsonObject): boolean {
  const asked = typeof replyTo === 'string' ? tasks.repo.personTodosOfLine(replyTo) : [];
  return asked.some(({ status }) => !isClosedStatus(status));
}

/** A line in the person's name would make them a member. */
function isAmongColleagues({ chats }: Pick<Services, 'chats'>, { conversationId }: JsonObject): boolean {
  return typeof conversationId === 'string' && chats.get(conversationId)?.settings.peopleChat === true;
}

function forbid(reason: string): never {
  throw new OstrelError('forbidden', reason);
}
