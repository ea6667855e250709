import { type CallPersonId, callKey } from '../../../common/calls/call-ids.ts';
import { callNames, callParticipants } from '../../../common/calls/call-participants.ts';
import { saidReason } from '../../../common/calls/ring-reason.ts';
import { isSaid } from '../../../common/chats/call-lines.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type {
  CalledPerson,
  CallMember,
  CallRecord,
  CallRing,
  ListedCall,
  RingAlert,
} from '../../../common/records/call.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { isOthersChat } from '../log/call-chat.ts';
import type { CallRow } from '../log/call-rows.ts';
import { somebodyHears } from '../log/heard-call.ts';
import { phoneAlerts } from './ring-alerts.ts';

/** A call as pages list it. `present` are the agents that are in now. */
export function listedCall(
  services: Services,
  { row, record, state }: CallRow,
  { personId, present, alert }: { personId?: CallPersonId; present: readonly string[]; alert?: RingAlert },
): ListedCall {
  const { ring, lines } = record;
  const nameOf = (id: string) => knownMemberName(services, id) ?? 'Agent';
  const isRinging = state === 'ringing';
  const withReason = (id: string) => {
    const why = saidReason(ring?.alsoFor?.find(({ by }) => by === id)?.why);
    return why ? `${nameOf(id)} (${why})` : nameOf(id);
  };
  const last = lines.findLast(isSaid);
  return dropUndefined({
    callId: record.id,
    rowId: row.id,
    conversationId: row.conversationId,
    state: isRinging ? 'ringing' : 'running',
    ...(!isRinging && running(services, record, personId, present)),
    colleagues: (!isRinging && isOthersChat(services, row.conversationId)) || undefined,
    unheard: (!isRinging && !somebodyHears(services, row.conversationId, record)) || undefined,
    ...(ring && { agentName: nameOf(ring.by), why: ring.why, until: ring.until }),
    ...(ring &&
      isRinging && { alert, phones: phoneAlerts(services, ring), also: ring.also?.map(withReason), say: ring.say }),
    last: last && { name: last.name, text: brief(last.text, 140) },
  });
}

/** A running call, as it rings for whoever is called into it. */
export function calledIntoCall(
  { row, record }: CallRow,
  { by, agentId, why, until }: CalledPerson,
  alert: RingAlert,
): ListedCall {
  return {
    callId: record.id,
    rowId: row.id,
    conversationId: row.conversationId,
    state: 'ringing',
    calledBy: agentId === undefined ? 'person' : 'agent',
    agentName: by,
    why,
    until,
    alert,
  };
}

export function ringOf({ agentId = '', why, until, alert }: CalledPerson): CallRing {
  return { by: agentId, why, until, alert };
}

function running(
  services: Services,
  record: CallRecord,
  personId: CallPersonId | undefined,
  present: readonly string[],
): Partial<ListedCall> {
  const { pcs } = services;
  const owner = knownMemberName(services, 'human') ?? 'You';
  const agents = present.map(
    (id): CallMember => ({ kind: 'agent', id, name: knownMemberName(services, id) ?? 'Agent' }),
  );
  const people = callParticipants(record).map(
    ({ person = owner, name }): CallMember => ({ kind: 'person', name: person, device: name }),
  );
  const movable = personId !== undefined && record.personId === personId && !record.holderOut;
  const isOthers = record.pc !== undefined && !pcs.isThisPc(record.pc) && !pcs.isOwnPc(record.pc);
  return {
    members: [...agents, ...people],
    device: callNames(record),
    holder: callKey(record),
    move: movable || undefined,
    others: isOthers || undefined,
    liveVoice: record.liveVoice,
  };
}
