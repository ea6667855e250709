import { humanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { idForPerson, idFromPerson } from '../../sync/visibility/person-ids.ts';
import { personCallerOf } from './person-caller.ts';

/** Who calls, and how ids are spelled for them. Made afresh for each call. */
export interface ChatCallerView {
  /** The owner's devices, agents and scripts all have the owner's view. */
  kind: 'owner' | 'person';
  /** The caller's member id. */
  id: string;
  person?: Person;
  /** From the caller's spelling into the system's. */
  real(id: string): string;
  view(id: string): string;
}

export function chatCallerOf(context: RpcContext): ChatCallerView {
  if (context.scope.kind === 'external') refuseNotBuilt("outside agents' view of chats");
  const person = personCallerOf(context);
  if (!person) return { kind: 'owner', id: humanId, real: (id) => id, view: (id) => id };
  return {
    kind: 'person',
    id: person.id,
    person,
    real: (id) => idFromPerson(person.id, id),
    view: (id) => idForPerson(person.id, id),
  };
}
