import type { Services } from '../../services.ts';
import { keepUnheard } from '../talker/keep-heard.ts';
import type { CallRows } from './call-rows.ts';
import { sendJoinNote } from './join-note.ts';
import type { OpenCalls } from './open-calls.ts';

const linesRead = 500;

/** Ends the calls that this PC held when it was killed, and takes its devices out of others. Counts them. */
export function closeLeftOpen(services: Services, rows: CallRows, open: OpenCalls): number {
  const left = rows.leftOpen().flatMap((rowId) => rows.byId(rowId) ?? []);
  for (const found of left) {
    const { conversationId, seq } = found.row;
    const { id: callId, lines, startedAt, endedAt, joined = [] } = found.record;
    if (endedAt !== undefined) {
      rows.markOpen(found.row.id, false);
      continue;
    }
    if (open.isHere(found.record)) {
      for (const line of services.chats.messages(conversationId, { afterSeq: seq, limit: linesRead }))
        if (line.meta.call?.id === callId && line.meta.call.voice === 'talker') keepUnheard(services, line);
      // What was asked for in it would be forgotten if nobody here knew it as a call.
      open.takeUp(found);
      rows.update(found.row.id, (now) => ({ ...now, endedAt: lines.at(-1)?.at ?? startedAt }));
      continue;
    }
    // A colleague's PC hears of it once there is a link.
    if (open.stillListed(found).length > 0) continue;
    for (const device of joined.filter((one) => open.isHere(one)))
      sendJoinNote(services, conversationId, found.record, { callId, device, left: true });
    rows.markOpen(found.row.id, false);
  }
  return left.length;
}
