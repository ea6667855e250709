import { OstrelError } from '../../../common/errors.ts';
import type { CallInvited } from '../../../common/methods/calls.ts';
import type { LiveCall } from '../../calls/hub/live-call.ts';
import { whyNotInCall } from '../../calls/log/call-chat.ts';
import { ringIntoCall } from '../../calls/ring/ring-into-call.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { callSeatOf } from '../callers/call-seat.ts';
import type { Handler } from '../registrar.ts';

export const setCallRole: Handler<'calls.role'> = ({ callId, agentId, role }, context) => {
  const { services } = context;
  const call = runningCall(context, callId);
  const agent = services.agents.get(agentId);
  const isKnown = call.agent(agentId) !== undefined || (agent !== undefined && agent.archivedAt === undefined);
  if (!isKnown) throw new OstrelError('not_found', 'No such agent.', { details: { agentId } });
  if (role !== 'out') requireMayJoin(services, call, agentId, role);
  services.calls.live.hub.setRole(call, { agentId, role, by: 'person' });
  return call.state;
};

export const tapOnFloor: Handler<'calls.floorTap'> = ({ callId, agentId, op }, context) => {
  const { services } = context;
  const { hub } = services.calls.live;
  const call = runningCall(context, callId);
  const { floor } = call.state;
  if (!floor)
    throw new OstrelError('conflict', 'This call has no turn-taking (call floor) now.', { details: { callId } });
  const agent = call.agent(agentId);
  if (!agent) throw new OstrelError('not_found', 'No such agent in this call.', { details: { agentId } });
  if (op === 'grant') requireMayJoin(services, call, agentId, 'in');
  const wasPicked = floor.next?.agentId === agentId && agent.role === 'in' && agent.by === 'gate';
  hub.floor.step(call, op === 'grant' ? { type: 'tap', agentId } : { type: 'dismiss', agentId });
  if (op === 'dismiss' && wasPicked) hub.setRole(call, { agentId, role: 'listening', by: 'person', why: 'not now' });
  return call.state;
};

export const inviteIntoCall: Handler<'calls.invite'> = async ({ callId, agents = [], people = [], alert }, context) => {
  const { services } = context;
  const call = runningCall(context, callId);
  const result: CallInvited = { added: [], knocked: [], ringing: [], refused: [] };
  for (const agentId of agents) {
    const agent = services.agents.get(agentId);
    const isActive = agent !== undefined && agent.archivedAt === undefined;
    const isIn = call.agent(agentId)?.role === 'in';
    const why = !isActive ? 'no active agent' : isIn ? 'already in the call' : whyNot(services, call, agentId, 'in');
    if (why) result.refused.push({ name: agent?.name ?? agentId, why });
    else {
      services.calls.live.hub.setRole(call, { agentId, role: 'in', by: 'person' });
      result.added.push(agent?.name ?? agentId);
    }
  }
  for (const personId of people) {
    const rung = await ringIntoCall(services, call, { personId, alert });
    if ('why' in rung) result.refused.push({ name: services.people.nameOf(personId) ?? personId, why: rung.why });
    else result.ringing.push(rung);
  }
  return result;
};

function runningCall(context: RpcContext, callId: string): LiveCall {
  callSeatOf(context);
  const call = context.services.calls.live.hub.get(callId);
  if (!call) throw new OstrelError('not_found', 'This call is not running.', { details: { callId } });
  return call;
}

function requireMayJoin(services: Services, call: LiveCall, agentId: string, purpose: 'in' | 'listening'): void {
  const why = whyNot(services, call, agentId, purpose);
  if (why) throw new OstrelError('conflict', `This agent cannot come in: ${why}.`, { details: { agentId } });
}

function whyNot(services: Services, { state }: LiveCall, agentId: string, purpose: 'in' | 'listening') {
  return whyNotInCall(services, state.conversationId, agentId, { by: 'person', purpose });
}
