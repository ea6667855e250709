import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import { type CallerScope, callingAgentId } from '../../common/rpc.ts';
import { permissionLabels } from '../../common/security/security-settings.ts';
import { personName } from '../org/member-names.ts';
import type { Services } from '../services.ts';
import { takenTaskNoteFor } from '../tasks/work/taken/taken-task-note.ts';
import type { AgentNeed } from './agent-need.ts';
import { agentSessionOf } from './agent-session.ts';
import { companiesToolRefusal, noAgentRefusal, personOnlyRefusal } from './call-refusals.ts';
import type { GateRequest } from './gate/gate-request.ts';
import { providerAddresses, rewritesProviders } from './moves-keys.ts';
import { answerNeed, checkPrivateWork, workCallOf } from './persons-work.ts';
import { checkNoRequestTodo } from './requests/request-todo.ts';
import { stepFingerprint } from './step-fingerprint.ts';

export interface CheckedCall {
  scope: CallerScope;
  services: Services;
  signal: AbortSignal;
}

/** Resolves when an agent or a script may make this call; fails with "forbidden" and the reason. */
export async function agentCallCheck(
  method: string,
  declared: AgentNeed,
  params: JsonObject,
  { scope, services, signal }: CheckedCall,
): Promise<void> {
  const agentId = callingAgentId(scope);
  if (method === 'security.saveTrustAgreement') agentSessionOf({ scope, services });
  if (method === 'companies.tool') return agentId ? forbid(companiesToolRefusal) : undefined;
  const work = workCallOf(services, method, params);
  for (const { id } of work.tasks) checkNoRequestTodo(services, id);
  if (agentId) checkPrivateWork(services, work);
  const need =
    answerNeed(services, work, agentId) ?? (typeof declared === 'function' ? declared(params, agentId) : declared);
  if (need === 'open') return;
  const taken = agentId && takenTaskNoteFor(services, agentId);
  if (taken) forbid(`Refused: ot ${method} is an outside step. ${taken}`);
  if (need === 'person-secure' && services.security.current().mode === 'trust') return;
  if (need === 'person' || need === 'person-secure') forbid(personOnlyRefusal(method, personName(services)));
  const { capability, path } = typeof need === 'string' ? { capability: need, path: undefined } : need;
  const step = { summary: summaryOf(method, params, path), fingerprint: stepFingerprint(method, params) };
  const request = { ...step, agentId: agentId ?? '', capability, path, signal };
  const movesKeys =
    (method === 'settings.update' && 'providers' in params) ||
    (method === 'files.writePath' && rewritesProviders(services, String(path), String(params.text)));
  await checkCapabilities(services, movesKeys ? [request, accountsRequest(request, params)] : [request]);
}

async function checkCapabilities(services: Services, requests: GateRequest[]): Promise<void> {
  if (requests.every(({ agentId }) => agentId)) {
    const answer = await services.security.gateAll(requests);
    return answer.ok ? undefined : forbid(answer.text);
  }
  const held = requests.find((request) => services.security.check(request) !== 'open');
  if (held) forbid(noAgentRefusal(permissionLabels[held.capability], personName(services)));
}

function accountsRequest(request: GateRequest, patch: JsonObject): GateRequest {
  const addresses = providerAddresses(patch).join(', ');
  const summary = `Change model accounts${addresses && ` and send their keys to ${addresses}`}`;
  return { ...request, capability: 'accounts', summary, fingerprint: `${request.fingerprint}:accounts` };
}

function summaryOf(method: string, params: JsonObject, path: string | undefined): string {
  if (method === 'settings.update') return `Change settings: ${Object.keys(params).join(', ') || 'none'}`;
  return path ? `ot ${method} ${path}` : `ot ${method}`;
}

function forbid(reason: string): never {
  throw new OstrelError('forbidden', reason);
}
