import { callKey } from '../../../common/calls/call-ids.ts';
import { isCallParticipant } from '../../../common/calls/call-participants.ts';
import { withoutHolder, withoutOneOfTwo } from '../../../common/calls/record-devices.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { CallParticipant, CallRecord } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isOfTwoPeople } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import type { CallRow, CallRows } from './call-rows.ts';
import { sendJoinNote } from './join-note.ts';
import { participantOf } from './participant.ts';

const departuresKept = 50;
const closedKept = 50;

/** A call that this PC holds, or in which devices of it take part. */
export interface OpenCall {
  id: string;
  chatId: string;
  rowId: string;
  held: boolean;
  /** The device here that holds it. */
  holder?: string;
  /** By the keys of their seats. */
  legs: Map<string, CallLeg>;
}

export type StartListener = (chatId: string, callId: string) => void;
/** `ended` is false when the call goes on at another PC. */
export type EndListener = (chatId: string, callId: string, ended: boolean) => void;

/**
 * Which devices of this PC are in which calls. Who holds a call stands in its record alone: whoever changes that writes
 * the record, and what follows from it is done here when the change is heard of, whichever PC made it.
 */
export class OpenCalls {
  readonly starting = new Set<StartListener>();
  readonly ending = new Set<EndListener>();
  /** After a kill: whether this PC still holds the calls whose records say so is not known yet. */
  isReturning = false;
  readonly #calls = new Map<string, OpenCall>();
  /** Who left on their own: a late request of theirs does not bring them back. */
  #departed: string[] = [];
  /** The rows of the calls that were closed last: something is still to be written about them. */
  readonly #closedRows = new Map<string, string>();

  constructor(
    private readonly services: Services,
    private readonly rows: CallRows,
    private readonly timers: Timers,
    /** A device is gone without a word. */
    private readonly lost: (call: OpenCall, key: string) => void,
  ) {}

  all(): OpenCall[] {
    return [...this.#calls.values()];
  }

  get(callId: string): OpenCall | undefined {
    return this.#calls.get(callId);
  }

  /** Of a call that is open, or was a moment ago. */
  rowId(callId: string): string | undefined {
    return this.#calls.get(callId)?.rowId ?? this.#closedRows.get(callId);
  }

  hasLeft(callId: string, key: string): boolean {
    return this.#departed.includes(`${callId} ${key}`);
  }

  isHere({ pc }: Pick<CallParticipant, 'pc'>): boolean {
    return pc === this.services.pcs.self()?.id;
  }

  /** Seats a device. It counts as in the call once the record says so. */
  sit({ row, record }: Pick<CallRow, 'row' | 'record'>, seat: CallSeat, connection: AbortSignal): OpenCall {
    const call = this.#tracked({ row, record });
    const leg = call.legs.get(seat.key) ?? new CallLeg(seat, this.timers, () => this.lost(call, seat.key));
    call.legs.set(seat.key, leg);
    leg.attend(connection);
    this.#departed = this.#departed.filter((entry) => entry !== `${call.id} ${seat.key}`);
    return call;
  }

  stand(call: OpenCall, key: string, forGood: boolean): void {
    call.legs.get(key)?.close();
    call.legs.delete(key);
    if (forGood) this.#departed = [...this.#departed, `${call.id} ${key}`].slice(-departuresKept);
  }

  /** A call that this PC held before it was killed. No device is in it. */
  takeUp(found: CallRow): void {
    const call = this.#tracked(found);
    call.held = true;
    this.#tell('call start listener failed', this.starting, call);
  }

  /** Draws the conclusions from what the call's record says now. */
  settle(call: OpenCall): void {
    const found = this.rows.byId(call.rowId);
    if (found?.state !== 'running') {
      this.#drop(call, found !== undefined);
      return;
    }
    const { record } = found;
    const held = this.isHere(record);
    const holder = held && !record.holderOut ? record.participant.replace(/^device:/, '') : undefined;
    // Another device took the sound over from it.
    const { holder: before = '' } = call;
    if (before !== holder && call.legs.has(before) && !this.#joins(record, before)) this.stand(call, before, true);
    call.holder = holder;
    const wasHeld = call.held;
    call.held = held;
    const isOpen = held || call.legs.size > 0;
    if (!isOpen) this.#forget(call);
    this.rows.markOpen(call.rowId, isOpen || this.stillListed(found).length > 0);
    if (held && !wasHeld) this.#tell('call start listener failed', this.starting, call);
    if (!held && wasHeld) this.#tell('call end listener failed', this.ending, call, false);
    // It was handed to a device that has left meanwhile. Even so it began here: whatever follows from its end needs that.
    if (holder !== undefined && !call.legs.has(holder)) this.passOn(call);
  }

  /** Follows a row that changed, also one of a call that was given to this PC. */
  changed({ row, record, state }: CallRow): void {
    const call = this.#calls.get(record.id);
    if (call) this.settle(call);
    else if (state === 'running' && this.isHere(record)) {
      if (!this.isReturning) this.settle(this.#tracked({ row, record }));
    } else this.rows.markOpen(row.id, this.stillListed({ record, state }).length > 0);
  }

  /** Whom a colleague's PC takes for being in its call: it was out of reach as they left, or this one was killed. */
  stillListed(found: Pick<CallRow, 'record' | 'state'>): CallParticipant[] {
    if (!this.#isColleagues(found)) return [];
    const { id, joined = [] } = found.record;
    const legs = this.#calls.get(id)?.legs;
    return joined.filter((one) => this.isHere(one) && !legs?.has(one.participant.replace(/^device:/, '')));
  }

  /** Of whom a colleague's PC does not know that they are in its call: the link broke as they came. */
  #notListed(found: Pick<CallRow, 'record' | 'state'>): CallParticipant[] {
    const legs = this.#isColleagues(found) ? this.#calls.get(found.record.id)?.legs.values() : undefined;
    const devices = [...(legs ?? [])].map(({ seat }) => participantOf(this.services, seat));
    return devices.filter((device) => !isCallParticipant(found.record, callKey(device)));
  }

  /** It runs, and a colleague's PC holds it. */
  #isColleagues({ state, record }: Pick<CallRow, 'record' | 'state'>): boolean {
    const { pc } = record;
    return state === 'running' && pc !== undefined && !this.isHere(record) && !this.services.pcs.isOwnPc(pc);
  }

  /** PCs have met again: one that holds a call may not have heard who came and who left. */
  tellAgain(): void {
    for (const found of this.rows.leftOpen().flatMap((rowId) => this.rows.byId(rowId) ?? [])) {
      const { row, record } = found;
      const tell = (left: boolean) => (device: CallParticipant) =>
        sendJoinNote(this.services, row.conversationId, record, { callId: record.id, device, left });
      this.stillListed(found).forEach(tell(true));
      this.#notListed(found).forEach(tell(false));
    }
  }

  removed(rowId: string): void {
    for (const call of this.all()) if (call.rowId === rowId) this.#drop(call, false);
  }

  /** The holder has left: gives the call to another device, or ends it. */
  passOn(call: OpenCall): void {
    const now = this.services.clock.now();
    const isOfTwo = isOfTwoPeople(this.services, call.chatId);
    this.#write(call, (record) => {
      const left = withoutHolder(record, (device) => this.#reach(call, device), now);
      return isOfTwo ? withoutOneOfTwo(left, now) : left;
    });
  }

  finish(call: OpenCall): void {
    this.#write(call, (record) => ({ ...record, endedAt: this.services.clock.now() }));
  }

  stop(): void {
    for (const { legs } of this.#calls.values()) for (const leg of legs.values()) leg.close();
    this.#calls.clear();
    this.starting.clear();
    this.ending.clear();
  }

  /** A call that cannot be written down ends all the same; the next start closes its row. */
  #write(call: OpenCall, change: (record: CallRecord) => CallRecord): void {
    if (!this.rows.update(call.rowId, change)) this.#close(call, true);
  }

  #tracked({ row, record: { id } }: Pick<CallRow, 'row' | 'record'>): OpenCall {
    const known = this.#calls.get(id);
    if (known) return known;
    const call = { id, chatId: row.conversationId, rowId: row.id, held: false, legs: new Map() };
    this.#calls.set(id, call);
    return call;
  }

  #joins({ joined = [] }: CallRecord, key: string): boolean {
    return joined.some((device) => this.isHere(device) && device.participant === `device:${key}`);
  }

  #reach({ legs }: OpenCall, device: CallParticipant) {
    if (this.isHere(device)) return legs.has(device.participant.replace(/^device:/, '')) ? 'here' : undefined;
    const { pcs, devices } = this.services;
    if (!device.pc || !devices.isOnline(device.pc)) return undefined;
    return pcs.isOwnPc(device.pc) ? 'own' : 'colleagues';
  }

  #drop(call: OpenCall, ended: boolean): void {
    this.#close(call, ended);
    this.rows.markOpen(call.rowId, false);
  }

  #close(call: OpenCall, ended: boolean): void {
    if (!this.#forget(call)) return;
    for (const key of [...call.legs.keys()]) this.stand(call, key, true);
    if (call.held) this.#tell('call end listener failed', this.ending, call, ended);
  }

  /** False when it was closed before. */
  #forget({ id, rowId }: OpenCall): boolean {
    if (!this.#calls.delete(id)) return false;
    this.#closedRows.set(id, rowId);
    keepNewest(this.#closedRows, closedKept);
    return true;
  }

  #tell<Rest extends unknown[]>(
    failure: string,
    listeners: Set<(chatId: string, callId: string, ...rest: Rest) => void>,
    { chatId, id }: OpenCall,
    ...rest: Rest
  ): void {
    for (const listener of [...listeners])
      guarded(this.services.log, failure, () => listener(chatId, id, ...rest), { callId: id });
  }
}

const seatHeldMs = 10 * secondMs;

/** A device of this PC in a call. When its last connection closes, its seat is held a while: links drop and return. */
class CallLeg {
  shows?: 'screen' | 'camera';
  readonly #connections = new Set<AbortSignal>();
  readonly #closed = new AbortController();
  #timer: unknown;

  constructor(
    readonly seat: CallSeat,
    private readonly timers: Timers,
    private readonly lost: () => void,
  ) {}

  /** The device speaks through this connection too. */
  attend(connection: AbortSignal): void {
    if (this.#connections.has(connection)) return;
    if (!connection.aborted) {
      this.#connections.add(connection);
      const gone = () => {
        this.#connections.delete(connection);
        this.#wait();
      };
      connection.addEventListener('abort', gone, { once: true, signal: this.#closed.signal });
    }
    this.#wait();
  }

  close(): void {
    this.#closed.abort();
    this.timers.clear(this.#timer);
  }

  #wait(): void {
    this.timers.clear(this.#timer);
    this.#timer = this.#connections.size === 0 ? this.timers.set(this.lost, seatHeldMs) : undefined;
  }
}
