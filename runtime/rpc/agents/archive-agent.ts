import { type Params, readId, readOptionalId } from '../../../common/fields/params.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { lineReaches } from '../../org/reporting-lines.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';
import { agentForCaller } from './agent-for-caller.ts';
import { guardPersonalAgent } from './guard-personal-agent.ts';

const archiveParams = takesOnly(
  'Archives an agent. A successor takes its place and its reports; without one they move up.',
  { id: is.id, successorId: nullable(is.id) },
  ['id'],
);

export function addArchiveMethods(registry: RpcRegistry): void {
  registry.add('agents.archive', { agent: 'team', person: 'ceo', params: archiveParams }, archiveAgent);

  registry.add(
    'agents.restore',
    { agent: 'team', person: 'ceo', params: takes('Brings an archived agent back.', { id: is.id }, ['id']) },
    (params, context) => {
      const caller = chatCallerOf(context);
      return agentForCaller(caller, context.services.org.restore(readId(params)));
    },
  );
}

async function archiveAgent(params: Params, context: RpcContext): Promise<{ ok: true }> {
  const { services, scope } = context;
  const person = personCallerOf(context);
  const id = readId(params);
  const successorId = readOptionalId(params, 'successorId');
  // A successor from elsewhere in the organisation changes the place of both.
  if (person && successorId && !lineReaches(services, id, successorId)) {
    for (const agentId of [id, successorId]) guardPersonalAgent(services, person.id, agentId);
  }
  services.org.archive(id, { successorId });
  // It is gone from every list, so nobody could stop it later. Only an agent that archives itself finishes its turn.
  if (callingAgentId(scope) !== id) await services.dispatcher.interrupt(id);
  return { ok: true };
}
