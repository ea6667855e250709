import { callingAgentId } from '../../../common/rpc.ts';
import { lineReaches } from '../../org/reporting-lines.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';
import { agentForCaller } from './agent-for-caller.ts';
import { guardPersonalAgent } from './guard-personal-agent.ts';

export const restoreAgent: Handler<'agents.restore'> = (params, context) => {
  const caller = chatCallerOf(context);
  return agentForCaller(caller, context.services.org.restore(params.id));
};

export const archiveAgent: Handler<'agents.archive'> = async (params, context) => {
  const { services, scope } = context;
  const person = personCallerOf(context);
  const { id, successorId } = params;

  // A successor from elsewhere in the organisation changes the place of both.
  if (person && successorId && !lineReaches(services, id, successorId)) {
    for (const agentId of [id, successorId]) guardPersonalAgent(services, person.id, agentId);
  }
  services.org.archive(id, { successorId });
  // It is gone from every list, so nobody could stop it later. Only an agent that archives itself finishes its turn.
  if (callingAgentId(scope) !== id) await services.turns.interrupt(id);
  return { ok: true };
};
