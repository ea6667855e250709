import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { readId, readOptionalId } from '../params.ts';
import { is, orNull, takes, takesOnly } from '../schema.ts';
import { agentForCaller } from './agent-for-caller.ts';

const archiveParams = takesOnly(
  'Archives an agent. A successor takes its place and its reports; without one they move up.',
  { id: is.id, successorId: orNull(is.id) },
  ['id'],
);

export function addArchiveMethods(registry: RpcRegistry): void {
  registry.add('agents.archive', { agent: 'team', person: 'ceo', params: archiveParams }, (params, context) => {
    personCallerOf(context);
    context.services.org.archive(readId(params), { successorId: readOptionalId(params, 'successorId') });
    return { ok: true };
  });

  registry.add(
    'agents.restore',
    { agent: 'team', person: 'ceo', params: takes('Brings an archived agent back.', { id: is.id }, ['id']) },
    (params, context) => {
      const caller = chatCallerOf(context);
      return agentForCaller(caller, context.services.org.restore(readId(params)));
    },
  );
}
