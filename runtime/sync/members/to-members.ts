import { crossesTo } from '../../../common/devices/crossings.ts';
import { asObjects, asText } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { isThreadFor } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { isToldThere } from './company-agent-held.ts';
import { withRoomForMembers } from './company-room.ts';
import { farewell, type GivenRecords } from './given-records.ts';
import { memberReads } from './member-reads.ts';
import { isPlanShared, receiverOf } from './own-devices.ts';
import { ReadChats } from './read-chats.ts';
import { formsForMembers, memberCells } from './record-for-member.ts';
import type { Seat } from './seat.ts';

export interface Member extends Seat {
  personId: string;
}

/** What a device of a member gets of the company's record: what their page shows, or that they may read it no longer. */
export function toMember(
  services: Pick<
    Services,
    'clock' | 'db' | 'kv' | 'settings' | 'pcs' | 'agents' | 'chats' | 'tasks' | 'accounts' | 'people'
  >,
  given: GivenRecords,
  unit: SyncUnitWire,
  to: SyncPeer,
  [here, there]: [Seat, Member],
): SyncUnitWire | undefined {
  const { k, id, s } = unit;
  const { personId, isPc } = there;
  if (!crossesTo(k, receiverOf([here, there]))) return undefined;
  if (k === 'record') return goesAlong(services, unit, to, personId) ? unit : undefined;
  const form = formsForMembers[k];
  if (!form) return undefined;
  if (!s) return withRoomForMembers(unit);
  if (k === 'messages' && isPc && isToldThere(services, s, personId)) return undefined;
  const reads = k === 'accounts' ? isPlanShared(services, id, here, there) : memberReads(services, unit, personId);
  if (reads) return withRoomForMembers({ ...unit, s: form(services, s, { personId, deviceId: to.id }) });
  if (k === 'messages' && colleagueReadsFrom(services.db, personId, asText(s.conversation_id)) === undefined)
    new ReadChats(services).noteKept(to, asText(s.conversation_id));
  return takenBack(given, unit, to, there);
}

function takenBack(
  given: GivenRecords,
  unit: SyncUnitWire,
  to: SyncPeer,
  { personId, isPc }: Member,
): SyncUnitWire | undefined {
  const { k, s } = unit;
  const had = given.get(to, unit);
  // A task once more with each later version: its person may have changed it since it was theirs. Which plans a PC was given
  // before 0.3.55 is not known.
  if (!s || (!had && s.auth !== 'cli') || (had?.gone && k !== 'tasks')) return undefined;
  const own =
    k === 'conversations' && isPc ? asObjects(s.members).find(({ member_id }) => member_id === personId) : undefined;
  const hasLeft = own !== undefined && own.left_at !== null;
  return withRoomForMembers({ ...unit, s: hasLeft ? farewell(s, memberCells(own, personId)) : null });
}

/** An agent that goes on on a member's PC takes along what it did for that member, and nothing of what it did for others. */
function goesAlong(
  { agents }: Pick<Services, 'agents'>,
  { id }: SyncUnitWire,
  to: SyncPeer,
  personId: string,
): boolean {
  const [agentId = '', thread = ''] = id.split('/');
  return agents.get(agentId)?.deviceId === to.id && isThreadFor(thread, personId);
}

export function isMember(seat: Seat): seat is Member {
  return seat.personId !== undefined;
}
