import { type CallPersonId, callPerson } from '../../../common/calls/call-ids.ts';
import type { Services } from '../../services.ts';

/** Whose devices those of this PC are, as calls tell people apart. */
export function callPersonHere({ pcs }: Pick<Services, 'pcs'>): CallPersonId {
  const { id = 'here' } = pcs.self() ?? {};
  return callPersonAt({ pcs }, id) ?? callPerson(`pc:${id}`);
}

/** Whose PC it is. */
export function callPersonAt({ pcs }: Pick<Services, 'pcs'>, pcId: string): CallPersonId | undefined {
  const user = pcs.store.get(pcId)?.user;
  return user === undefined ? undefined : callPerson(`user:${user}`);
}

/** A person by the id that they have in the chats here. */
export function callPersonOf(services: Pick<Services, 'pcs' | 'numbers'>, id: string): CallPersonId {
  if (id === services.pcs.person()) return callPersonHere(services);
  // Nobody has the number 0.
  return callPerson(`user:${services.numbers.userOf(id)?.n ?? 0}`);
}
