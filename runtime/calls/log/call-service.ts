import { type CallDevice, callKey } from '../../../common/calls/call-ids.ts';
import { callParticipants, isCallParticipant } from '../../../common/calls/call-participants.ts';
import { isCallOpen } from '../../../common/calls/call-state.ts';
import { grownShare, leavingShare, withSummary } from '../../../common/calls/record-changes.ts';
import { heldBy, withArrived } from '../../../common/calls/record-devices.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { CallParticipant, CallRecord, CallShare, CallSummary } from '../../../common/records/call.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import { requireCallChat } from './call-chat.ts';
import { callPersonHere } from './call-person.ts';
import { type CallRow, CallRows } from './call-rows.ts';
import { followCallLines } from './follow-call-lines.ts';
import { sendJoinNote } from './join-note.ts';
import { LeftOpenCalls } from './left-open-calls.ts';
import { LostPcs } from './lost-pcs.ts';
import { type EndListener, type OpenCall, OpenCalls, type StartListener } from './open-calls.ts';
import { participantOf } from './participant.ts';
import { sharesOf } from './shares.ts';

interface StartOptions {
  /** Takes the sound over from the device that has it. */
  move?: boolean;
  /** Called when a new call was opened. */
  opened?(): void;
}

interface Taken {
  callId: string;
  /** The key of the device that holds the call now. */
  holder: CallDevice;
  /** A ring was answered. */
  answered: boolean;
  record: CallRecord;
}

interface Attached {
  kind: CallAction;
  callId: string;
  /** The asking device's key in the call. */
  holder: CallDevice;
  taken?: Taken;
}

/** The calls of this PC's devices: they open, answer, move, join and leave them here. */
export class CallService {
  readonly rows: CallRows;
  /** The call that rings or runs in a chat now, on whichever PC. */
  current?: (chatId: string) => { callId: string; state: 'ringing' | 'running' } | undefined;
  readonly lostPcs: LostPcs;
  readonly #open: OpenCalls;
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    this.rows = new CallRows(services);
    this.#open = new OpenCalls(services, this.rows, timers, (call, key) => this.#leave(call, key, true));
    this.lostPcs = new LostPcs(services, timers);
    this.#stops = [
      followCallLines(services, this.rows, this.#open),
      // Timers stood still while the PC slept, and its connections look alive.
      services.host.onPower((event) => {
        if (event === 'suspend') this.lostPcs.loseAll();
        if (event === 'suspend' || event === 'resume') this.leaveAll();
      }),
    ];
  }

  /** The device's call in the chat: the one it is in, else the running one, else a new one. Answers no ring. */
  start(chatId: string, seat: CallSeat, signal: AbortSignal, callId?: string, options: StartOptions = {}): string {
    const { move = false, opened } = options;
    const own = this.#callOf(chatId, seat.key, callId);
    if (own && !move) {
      own.legs.get(seat.key)?.attend(signal);
      return own.id;
    }
    if (!own && callId !== undefined && this.#open.hasLeft(callId, seat.key)) return callId;
    requireCallChat(this.services, chatId);
    const running = own?.id ?? this.#runningIn(chatId, callId);
    if (running !== undefined) return this.attach(chatId, running, seat, { move, signal }).callId;
    const id = this.#begin(chatId, seat, signal);
    opened?.();
    return id;
  }

  /** A call of somebody at another PC, which this one holds. No device is in it yet. */
  openFor(chatId: string, caller: string): string {
    const name = this.services.pcs.nameOf() ?? 'This PC';
    const seat = { key: 'pc', name, personId: callPersonHere(this.services) };
    const record: CallRecord = { ...this.#newRecord(seat), holderOut: true };
    const row = this.rows.post(chatId, `Call from ${caller}`, record);
    this.#open.takeUp({ row, record, state: 'running' });
    return record.id;
  }

  /** Answers, moves or joins a known call. */
  attach(
    chatId: string,
    callId: string,
    seat: CallSeat,
    { move = false, signal }: Pick<StartOptions, 'move'> & { signal: AbortSignal },
  ): Attached {
    requireCallChat(this.services, chatId);
    const { record, state } = this.row(chatId, callId);
    if (state === 'ringing' && !this.isOwnRing(record))
      throw new OstrelError('forbidden', 'This call rings for somebody else.', { details: { callId } });
    const kind = requireCallAction(record, state, seat, move);
    if (kind === 'join') return { kind, callId, holder: this.joinDevice(chatId, callId, seat, signal) };
    const taken = this.take(chatId, callId, seat, signal);
    return { kind, callId, holder: taken.holder, taken };
  }

  /** A device of the call is here through this connection too. */
  attend(callId: string, key: string, connection: AbortSignal): void {
    this.#open.get(callId)?.legs.get(key)?.attend(connection);
  }

  /** Gives the call to the device; the others stay in. */
  take(chatId: string, callId: string, seat: CallSeat, signal: AbortSignal): Taken {
    const found = this.row(chatId, callId);
    const { row, state } = found;
    const details = { callId };
    if (!isCallOpen(state)) throw new OstrelError('conflict', 'The call already ended.', { details });

    const answered = state === 'ringing';
    const device = participantOf(this.services, seat);
    const now = this.services.clock.now();
    const taken = (record: CallRecord) => {
      const { ring } = record;
      return { ...heldBy(record, device, now), ...(answered && ring && { ring: { ...ring, answeredAt: now } }) };
    };
    const isNew = !this.#open.get(callId)?.legs.has(seat.key);
    const call = this.#open.sit(found, seat, signal);
    if (!this.rows.update(row.id, taken)) {
      if (isNew) this.#open.stand(call, seat.key, false);
      this.#open.settle(call);
      throw new OstrelError('unavailable', 'The call could not be taken here. Try again.', { details });
    }
    return { callId, holder: callKey(device), answered, record: this.row(chatId, callId).record };
  }

  /** Agents ring whose PC they work on: a colleague hears of it, and does not answer. */
  isOwnRing({ pc, ring }: Pick<CallRecord, 'pc' | 'ring'>): boolean {
    const { pcs } = this.services;
    if ((ring?.person ?? humanId) !== pcs.person()) return false;
    return pcs.isThisPc(pc) || (pc !== undefined && pcs.isOwnPc(pc));
  }

  /** Adds the device beside the holder, and gives its key in the call. */
  joinDevice(chatId: string, callId: string, seat: CallSeat, signal: AbortSignal): CallDevice {
    const found = this.row(chatId, callId);
    const { row, record, state } = found;
    if (state !== 'running') throw new OstrelError('conflict', 'The call is not running.', { details: { callId } });
    const device = participantOf(this.services, seat);
    const key = callKey(device);
    // The record says so only once the PC that holds the call has heard of it.
    const hasJoined = this.isIn(callId, seat.key) || isCallParticipant(record, key);
    const call = this.#open.sit(found, seat, signal);
    if (callKey(record) === key) this.rows.update(row.id, ({ holderOut, ...rest }) => withArrived(rest, seat.personId));
    else if (!hasJoined) sendJoinNote(this.services, chatId, record, { callId, device, left: false });
    this.#open.settle(call);
    return key;
  }

  /** The device leaves; without a key, all do. The call ends with its last device. */
  end(callId: string, key?: string, quiet = false): void {
    const call = this.#open.get(callId);
    if (!call) return;
    if (key !== undefined) {
      if (call.legs.has(key)) this.#leave(call, key, quiet);
      else if (call.held && !this.#open.hasLeft(callId, key)) {
        throw new OstrelError('forbidden', 'This call belongs to another device.', { details: { callId } });
      }
    } else if (!call.held) this.#leaveAll(call);
    else this.#open.finish(call);
  }

  /** No device of this PC is in a call any more. */
  leaveAll(): void {
    for (const call of this.#open.all()) this.#leaveAll(call);
  }

  /** All devices of this PC leave. */
  leave(callId: string): void {
    const call = this.#open.get(callId);
    if (call) this.#leaveAll(call);
  }

  /** A device of this PC is in the call. */
  isIn(callId: string, key: string): boolean {
    return this.#open.get(callId)?.legs.has(key) === true;
  }

  /** The key that a device of this PC has in calls. */
  who(key: string): CallDevice {
    return callKey({ pc: this.services.pcs.self()?.id, participant: `device:${key}` });
  }

  /** The key of the device that holds a call of this PC. */
  holder(callId: string): CallDevice | undefined {
    const call = this.#open.get(callId);
    const record = call?.held ? this.rows.byId(call.rowId)?.record : undefined;
    return record && callKey(record);
  }

  /** The devices in a call that one of this PC is in. */
  participants(callId: string): CallParticipant[] {
    const record = this.openRow(callId)?.record;
    return record ? callParticipants(record) : [];
  }

  /** Of a call that a device of this PC is in, or was a moment ago. */
  openRow(callId: string): CallRow | undefined {
    return this.rows.byId(this.#open.rowId(callId) ?? '');
  }

  record(chatId: string, callId: string): CallRecord | undefined {
    return this.rows.find(chatId, callId)?.record;
  }

  row(chatId: string, callId: string): CallRow {
    return this.rows.require(chatId, callId);
  }

  /** The other PC that holds the call, and takes its live lines. */
  relaysTo(chatId: string, callId: string): string | undefined {
    const call = this.#open.get(callId);
    if (!call || call.held || call.chatId !== chatId) return undefined;
    const pc = this.rows.byId(call.rowId)?.record.pc;
    return pc !== undefined && this.services.devices.isOnline(pc) ? pc : undefined;
  }

  /** This PC holds the call. */
  holds(callId: string): boolean {
    return this.#open.get(callId)?.held === true;
  }

  /** The calls that this PC holds. */
  running(): { callId: string; conversationId: string }[] {
    const held = this.#open.all().filter((call) => call.held);
    return held.map(({ id, chatId }) => ({ callId: id, conversationId: chatId }));
  }

  /** Also once the call has ended. Gives the record as it reads then; nothing when it could not be written, or is another PC's. */
  write(callId: string, change: (record: CallRecord) => CallRecord): CallRecord | undefined {
    const rowId = this.#open.rowId(callId);
    return rowId && this.rows.update(rowId, change) ? this.rows.byId(rowId)?.record : undefined;
  }

  addToSummary(callId: string, summary: Partial<CallSummary>): void {
    this.write(callId, (record) => withSummary(record, summary));
  }

  /** What this PC has done for the call, also when another one holds it by now. */
  addToShare(callId: string, added: Omit<CallShare, 'pc' | 'left'>): void {
    const pc = this.services.pcs.self()?.id ?? '';
    this.rows.share(this.#open.rowId(callId) ?? '', (record) => grownShare(record, { pc, ...added }));
  }

  /** Nobody here answers these lines any more: whichever PC holds the call now does. */
  leaveToHolder(chatId: string, callId: string, lines: readonly string[]): void {
    const found = lines.length > 0 ? this.rows.find(chatId, callId) : undefined;
    const pc = this.services.pcs.self()?.id ?? '';
    if (found) this.rows.share(found.row.id, (record) => leavingShare(record, pc, lines));
  }

  /** Without `shows`, the device stops sharing. */
  share(callId: string, key: string, shows?: 'screen' | 'camera'): void {
    const call = this.#open.get(callId);
    const leg = call?.held ? call.legs.get(key) : undefined;
    if (leg) leg.shows = shows;
    else if (shows) {
      const message = 'Sharing works on a device that is in a call this PC holds.';
      throw new OstrelError('forbidden', message, { details: { callId } });
    }
  }

  shares(callId: string) {
    const call = this.#open.get(callId);
    return call?.held ? sharesOf(call) : [];
  }

  onStart(listener: StartListener): () => void {
    this.#open.starting.add(listener);
    return () => void this.#open.starting.delete(listener);
  }

  onEnd(listener: EndListener): () => void {
    this.#open.ending.add(listener);
    return () => void this.#open.ending.delete(listener);
  }

  /** At start-up: closes what a killed runtime left open, and counts it. */
  endLeftOpen(): number {
    const { links } = this.services.sync;
    this.#stops.push(links.join({ steady: () => this.#open.tellAgain() }), this.lostPcs.follow());
    return new LeftOpenCalls(this.services, this.rows, this.#open, this.lostPcs).close();
  }

  /** Records stay as they are: the next start closes them. */
  stop(): void {
    for (const stop of this.#stops) stop();
    this.#open.stop();
  }

  #callOf(chatId: string, key: string, callId: string | undefined): OpenCall | undefined {
    const calls = this.#open.all().filter((call) => call.chatId === chatId && call.legs.has(key));
    return calls.find(({ id }) => id === callId) ?? calls.find(({ held }) => held) ?? calls[0];
  }

  #runningIn(chatId: string, callId: string | undefined): string | undefined {
    const open = this.#open.all().filter((call) => call.chatId === chatId);
    const current = this.current?.(chatId);
    const known = [callId, current?.state === 'running' ? current.callId : undefined, ...open.map(({ id }) => id)];
    return known.find((id) => id !== undefined && this.rows.find(chatId, id)?.state === 'running');
  }

  #begin(chatId: string, seat: CallSeat, signal: AbortSignal): string {
    const record = this.#newRecord(seat);
    const row = this.rows.post(chatId, `Call from ${record.person ?? seat.name}`, record);
    this.#open.settle(this.#open.sit({ row, record }, seat, signal));
    return record.id;
  }

  #newRecord(seat: CallSeat): CallRecord {
    const now = this.services.clock.now();
    return { id: newId('call', now), ...participantOf(this.services, seat), startedAt: now, lines: [] };
  }

  #leave(call: OpenCall, key: string, quiet: boolean): void {
    const { chatId, id: callId, holder, legs } = call;
    const seat = legs.get(key)?.seat;
    if (!seat) return;
    this.#open.stand(call, key, !quiet);
    if (key === holder) {
      this.#open.passOn(call);
      return;
    }
    const record = this.rows.byId(call.rowId)?.record;
    if (record)
      sendJoinNote(this.services, chatId, record, { callId, device: participantOf(this.services, seat), left: true });
    this.#open.settle(call);
  }

  /** The holder goes last, so that the call passes to no device that leaves as well. */
  #leaveAll(call: OpenCall): void {
    const others = [...call.legs.keys()].filter((key) => key !== call.holder);
    for (const key of [...others, call.holder]) if (key !== undefined) this.#leave(call, key, true);
  }
}

type CallAction = 'answer' | 'move' | 'join';

/** Only the person answers a ring, and only the holder's own person moves a call; everybody else joins beside it. */
function requireCallAction(
  { id, holderOut, personId }: CallRecord,
  state: CallRow['state'],
  seat: CallSeat,
  move: boolean,
): CallAction {
  const details = { callId: id };
  if (state === 'running') return move && seat.personId && !holderOut && personId === seat.personId ? 'move' : 'join';
  if (state !== 'ringing') throw new OstrelError('conflict', 'The call already ended.', { details });
  if (!seat.personId) throw new OstrelError('forbidden', 'Only the person answers a ring.', { details });
  return 'answer';
}
