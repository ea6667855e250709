import { callStateAt } from '../../../common/calls/call-state.ts';
import { withShare } from '../../../common/calls/record-changes.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { errorText, throwNotFound } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import type { CallRecord, CallShare } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';

const openRows = ['calls', 'open'] as const;

export interface CallRow {
  row: Message;
  record: CallRecord;
  state: ReturnType<typeof callStateAt>;
}

/** The status lines that hold calls. What a record says is so: whoever keeps calls follows its changes. */
export class CallRows {
  #hearing = 0;

  constructor(private readonly services: Services) {}

  find(chatId: string, callId: string): CallRow | undefined {
    return this.#read(this.services.chats.messageStore.callRow(chatId, callId));
  }

  require(chatId: string, callId: string): CallRow {
    return this.find(chatId, callId) ?? throwNotFound('Call', { callId });
  }

  byId(rowId: string): CallRow | undefined {
    return this.#read(this.services.chats.message(rowId));
  }

  post(conversationId: string, text: string, record: CallRecord): Message {
    return this.services.chats.send({
      conversationId,
      authorId: systemId,
      kind: 'status',
      body: text,
      meta: { status: { type: 'note', text }, call: record },
    });
  }

  /**
   * For the PC that holds the call, takes it or gives it away, and for a ring: whatever else another one writes is lost with
   * the holder's next version, and refused here. Says whether the record now reads as wanted; a failure is logged.
   * Listeners have heard of it by then, but see `hear`.
   */
  update(rowId: string, change: (record: CallRecord) => CallRecord): boolean {
    const { pcs } = this.services;
    return this.#write(rowId, ({ record, state }) => {
      const call = change(record);
      const isOurs = state === 'ringing' || pcs.isThisPc(record.pc) || pcs.isThisPc(call.pc);
      if (!isOurs && call !== record) throw new Error('Another PC holds the call.');
      return call;
    });
  }

  /** What this PC has done for a call, whichever one holds it. */
  share(rowId: string, change: (record: CallRecord) => CallShare): boolean {
    return this.#write(rowId, ({ record }) => withShare(record, change(record)));
  }

  /**
   * Runs what follows from an event. What it writes is told afterwards: others would hear of it before that event, and
   * take the older record for the newer one.
   */
  hear(step: () => void): void {
    this.#hearing++;
    try {
      step();
    } finally {
      this.#hearing--;
    }
  }

  /** The rows of calls that this PC takes part in. The next start closes what a kill left open. */
  leftOpen(): string[] {
    return this.services.kv.get<string[]>(...openRows) ?? [];
  }

  markOpen(rowId: string, open: boolean): void {
    const { kv, clock } = this.services;
    const before = this.leftOpen();
    if (before.includes(rowId) === open) return;
    const rowIds = open ? [...before, rowId] : before.filter((id) => id !== rowId);
    if (rowIds.length > 0) kv.set(...openRows, rowIds, clock.now());
    else kv.delete(...openRows);
  }

  #write(rowId: string, change: (found: CallRow) => CallRecord): boolean {
    const { chats, log } = this.services;
    try {
      const found = this.byId(rowId);
      if (!found) return false;
      const { row, record } = found;
      const call = change(found);
      if (call === record) return true;
      chats.messageStore.update({ ...row, meta: { ...row.meta, call } });
      if (this.#hearing === 0) this.#tell(rowId);
      else queueMicrotask(() => guarded(log, 'call row not told', () => this.#tell(rowId), { rowId }));
      return true;
    } catch (error) {
      log.warn('call row not written', { rowId, error: errorText(error) });
      return false;
    }
  }

  #tell(rowId: string): void {
    const row = this.services.chats.message(rowId);
    if (row) publishMessage(this.services, row, 'message.updated');
  }

  #read(row: Message | undefined): CallRow | undefined {
    const record = row && callRecordOf(row);
    return record && { row, record, state: callStateAt(record, this.services.clock.now()) };
  }
}
