import { storedCallPerson } from '../../../common/calls/call-ids.ts';
import { eachField } from '../../../common/columns.ts';
import { systemId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { CallParticipant, CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { isOfTwoPeople } from '../../org/chats/direct/only-partner.ts';
import type { NewLine } from '../../org/chats/lines/send-line.ts';
import type { Services } from '../../services.ts';

const noteMs = 5 * secondMs;
/** What a device of a PC goes by in calls. */
const deviceForm = /^device:[^\s/]{1,128}$/;

/** A device has joined or left a call. The PC that holds the call learns of it by this line in the chat. */
export interface JoinNote {
  callId: string;
  device: CallParticipant;
  left: boolean;
}

/** Tells the PC that holds the call. A colleague's hears it at once, the person's own with the chat. */
export function sendJoinNote(services: Services, conversationId: string, { pc }: CallRecord, note: JoinNote): void {
  const { chats, devices, log, pcs, sync } = services;
  const { callId } = note;
  if (pc === undefined || pcs.isThisPc(pc) || pcs.isOwnPc(pc)) {
    guarded(log, 'call join note not stored', () => chats.send(joinNoteLine(conversationId, note)), { callId });
    return;
  }
  const params = { op: 'note', conversationId, ...note };
  // It ends a call of two, to which their last words still belong. Among agents these are answered in the chat.
  const isLast = note.left && isOfTwoPeople(services, conversationId);
  const tell = (): Promise<unknown> =>
    isLast ? sync.links.after(pc, 'calls.peer', params) : devices.call(pc, 'calls.peer', params, { timeoutMs: noteMs });
  void guardedAsync(log, 'call note did not reach the PC holding the call', tell, { callId });
}

export function joinNoteLine(conversationId: string, { callId, device, left }: JoinNote): NewLine {
  const text = `${device.person ?? device.name} ${left ? 'left' : 'joined'} the call`;
  const details = { callId, device, ...(left && { left }) };
  return {
    conversationId,
    authorId: systemId,
    kind: 'status',
    body: text,
    meta: { status: { type: 'note', text, details } },
  };
}

export function joinNoteOf({ authorKind, kind, meta }: Message): JoinNote | undefined {
  return authorKind === 'system' && kind === 'status' ? readJoinNote(meta.status?.details) : undefined;
}

export function readJoinNote(given: unknown): JoinNote | undefined {
  const { callId, device, left } = asObject(given);
  const { participant, name, pc, person, personId, memberId } = asObject(device);
  if (typeof callId !== 'string' || typeof name !== 'string') return undefined;
  if (typeof participant !== 'string' || !deviceForm.test(participant)) return undefined;
  return {
    callId,
    device: eachField({
      participant,
      name: firstChars(name, 60),
      pc: asText(pc) || undefined,
      person: firstChars(asText(person), 60) || undefined,
      personId: asText(personId) ? storedCallPerson(firstChars(asText(personId), 80)) : undefined,
      memberId: firstChars(asText(memberId), 80) || undefined,
    }),
    left: left === true,
  };
}
