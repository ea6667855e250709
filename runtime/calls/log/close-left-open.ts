import type { Services } from '../../services.ts';
import { endedWhileStopped, sayStopLeft } from '../work/stop-holds.ts';
import type { CallRows } from './call-rows.ts';
import { sendJoinNote } from './join-note.ts';
import { withStopLeft } from './record-changes.ts';

/** Ends the calls that this PC held when it was killed, and takes its devices out of others. Counts them. */
export function closeLeftOpen(services: Services, rows: CallRows): number {
  const left = rows.leftOpen().flatMap((rowId) => rows.byId(rowId) ?? []);
  for (const { row, record } of left) {
    const { id: callId, lines, startedAt, endedAt, joined = [], stop } = record;
    if (endedAt !== undefined) continue;
    if (services.pcs.isThisPc(record.pc)) {
      rows.update(row.id, (now) => withStopLeft({ ...now, endedAt: lines.at(-1)?.at ?? startedAt }));
      if (stop && !stop.left) sayStopLeft(services, row.conversationId, endedWhileStopped);
      continue;
    }
    for (const device of joined.filter(({ pc }) => pc !== undefined && services.pcs.isThisPc(pc)))
      sendJoinNote(services, row.conversationId, record, { callId, device, left: true });
  }
  for (const rowId of rows.leftOpen()) rows.markOpen(rowId, false);
  return left.length;
}
