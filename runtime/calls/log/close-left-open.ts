import type { Services } from '../../services.ts';
import type { CallRow, CallRows } from './call-rows.ts';
import { sendJoinNote } from './join-note.ts';

/**
 * Ends the calls that this PC held when it was killed, and takes its devices out of others. Counts them. `takeUp`: they run
 * again for that moment, or nothing would follow from their end, and what they gave agents to do would be forgotten.
 */
export function closeLeftOpen(services: Services, rows: CallRows, takeUp: (call: CallRow) => void): number {
  const left = rows.leftOpen().flatMap((rowId) => rows.byId(rowId) ?? []);
  for (const call of left) {
    const { row, record } = call;
    const { id: callId, lines, startedAt, endedAt, joined = [] } = record;
    if (endedAt !== undefined) continue;
    if (services.pcs.isThisPc(record.pc)) {
      takeUp(call);
      rows.update(row.id, (now) => ({ ...now, endedAt: lines.at(-1)?.at ?? startedAt }));
      continue;
    }
    for (const device of joined.filter(({ pc }) => pc !== undefined && services.pcs.isThisPc(pc)))
      sendJoinNote(services, row.conversationId, record, { callId, device, left: true });
  }
  for (const rowId of rows.leftOpen()) rows.markOpen(rowId, false);
  return left.length;
}
