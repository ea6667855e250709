import { callKey } from '../../../common/calls/call-ids.ts';
import { isCallParticipant } from '../../../common/calls/call-participants.ts';
import { withJoining, withLeaving, withoutOneOfTwo } from '../../../common/calls/record-devices.ts';
import { isCallRecord } from '../../../common/chats/call-lines.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { isOfTwoPeople } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import { callIdOf, textOf, withLines, withText } from './call-lines.ts';
import type { CallRows } from './call-rows.ts';
import { type JoinNote, joinNoteOf } from './join-note.ts';
import type { OpenCalls } from './open-calls.ts';

/** Keeps the records of calls in step with what happens in their chats. Gives the function that ends it. */
export function followCallLines(services: Services, rows: CallRows, open: OpenCalls): () => void {
  const { bus, chats, clock } = services;

  /** The last words of a call are written down once it has ended. */
  function said(line: Message, note?: JoinNote): void {
    const callId = callIdOf(line);
    const found = callId === undefined ? undefined : rows.find(line.conversationId, callId);
    if (!found || !open.isHere(found.record)) return;
    if (note && found.state !== 'running') return;
    rows.update(found.row.id, (record) =>
      withLines(services, note ? noted(line.conversationId, record, note) : record, [line]),
    );
  }

  function noted(chatId: string, record: CallRecord, { device, left }: JoinNote): CallRecord {
    if (left) {
      const rest = withLeaving(record, device, clock.now());
      return isOfTwoPeople(services, chatId) ? withoutOneOfTwo(rest, clock.now()) : rest;
    }
    return isCallParticipant(record, callKey(device)) ? record : withJoining(record, device);
  }

  /** The call may be long over. Its record is kept by the PC that held it. */
  function revise(chatId: string, messageId: string, text: string): void {
    for (const { id } of chats.messageStore.callRowsQuoting(chatId, messageId))
      rows.update(id, (record) => (open.isHere(record) ? withText(record, messageId, text) : record));
  }

  const stops = [
    bus.on('message.created', (line) => {
      if (!isCallRecord(line)) said(line, joinNoteOf(line));
    }),
    bus.on('message.updated', (line) => {
      const row = isCallRecord(line) && rows.byId(line.id);
      if (row) rows.hear(() => open.changed(row));
      else if (line.editedAt !== undefined && line.state === 'final')
        revise(line.conversationId, line.id, textOf(line));
      else said(line);
    }),
    bus.on('message.removed', ({ id, conversationId, withChat }) => {
      open.removed(id);
      if (!withChat) revise(conversationId, id, '');
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
