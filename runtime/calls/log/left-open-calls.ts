import type { Services } from '../../services.ts';
import { keepUnheard } from '../talker/keep-heard.ts';
import type { CallRow, CallRows } from './call-rows.ts';
import { sendJoinNote } from './join-note.ts';
import type { LostPcs } from './lost-pcs.ts';
import type { OpenCalls } from './open-calls.ts';

const linesRead = 500;

/**
 * The calls in which this PC was when it was killed. Whoever ends one sees to what was asked in it, and another PC of the
 * person's may have gone on with it: what this one held ends once they could say so.
 */
export class LeftOpenCalls {
  constructor(
    private readonly services: Services,
    private readonly rows: CallRows,
    private readonly open: OpenCalls,
    private readonly others: LostPcs,
  ) {}

  /** Counts them. */
  close(): number {
    const left = this.#left();
    const held = left.filter(({ record }) => this.open.isHere(record));
    for (const { row, record } of held) this.#leaveUnheard(row, record.id);
    if (held.length > 0) this.others.loseAll();
    const heard = this.others.heard(0);
    this.open.isReturning = heard !== undefined;
    if (heard) void heard.then(() => this.#end());
    else this.#end();
    return left.length;
  }

  #left(): CallRow[] {
    return this.rows.leftOpen().flatMap((rowId) => this.rows.byId(rowId) ?? []);
  }

  #leaveUnheard({ conversationId, seq }: CallRow['row'], callId: string): void {
    for (const line of this.services.chats.messages(conversationId, { afterSeq: seq, limit: linesRead }))
      if (line.meta.call?.id === callId && line.meta.call.voice === 'talker') keepUnheard(this.services, line);
  }

  #end(): void {
    const { services, rows, open } = this;
    // Somebody here may have come into one again meanwhile.
    const left = this.#left().filter(({ record }) => !open.isReturning || !open.get(record.id));
    open.isReturning = false;
    for (const found of left) {
      const { id: callId, lines, startedAt, endedAt, joined = [] } = found.record;
      if (endedAt !== undefined) {
        rows.markOpen(found.row.id, false);
      } else if (open.isHere(found.record)) {
        // What was asked for in it would be forgotten if nobody here knew it as a call.
        open.takeUp(found);
        rows.update(found.row.id, (now) => ({ ...now, endedAt: lines.at(-1)?.at ?? startedAt }));
      } else if (open.stillListed(found).length === 0) {
        for (const device of joined.filter((one) => open.isHere(one)))
          sendJoinNote(services, found.row.conversationId, found.record, { callId, device, left: true });
        rows.markOpen(found.row.id, false);
      }
      // Else a colleague's PC hears of it once there is a link.
    }
  }
}
