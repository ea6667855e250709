import type { Person } from '../../../common/records/person.ts';
import type { PersonScope, RpcEvent } from '../../../common/rpc.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../server/services.ts';

/** A colleague's connection ends when this changes. */
export function rightsFingerprint(person: Person | undefined): string {
  if (!person) return '';
  const { spaces, startChats, assignAgents } = person.scopes;
  return JSON.stringify([
    spaces === 'all' ? spaces : spaces.toSorted(),
    startChats,
    assignAgents,
    person.role === 'ceo',
  ]);
}

// What a colleague may see is not built yet. Until then no topic can be subscribed, so no event gets this far.

export function personMayHearTopic(_services: Services, _scope: PersonScope, _topic: string): boolean {
  return refuseNotBuilt('personMayHearTopic');
}

export function eventVisibleToPerson(
  _s: Services,
  _scope: PersonScope,
  _topic: string,
  _event: string,
  _data: unknown,
): boolean {
  return refuseNotBuilt('eventVisibleToPerson');
}

export function eventDataForPerson(_s: Services, _scope: PersonScope, _event: string, _data: unknown): unknown {
  return refuseNotBuilt('eventDataForPerson');
}

export function leftChatFrame(
  _s: Services,
  _scope: PersonScope,
  _topic: string,
  _event: string,
  _data: unknown,
): RpcEvent | undefined {
  return refuseNotBuilt('leftChatFrame');
}
