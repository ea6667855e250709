import { callKey, windowAddress } from '../../../common/calls/call-ids.ts';
import { callParticipants, isCallParticipant } from '../../../common/calls/call-participants.ts';
import { type CallSignal, readCallSignal } from '../../../common/calls/call-signal.ts';
import { withLeaving, withoutOneOfTwo } from '../../../common/calls/record-devices.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { CallParticipant, CallRecord } from '../../../common/records/call.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { mayLink } from '../../devices/mesh/may-link.ts';
import { RateLimiter } from '../../net/incoming/rate-limiter.ts';
import type { Services } from '../../services.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { callForMember } from '../ring/call-at-company.ts';
import { stayOut } from '../ring/stays-out.ts';
import { callPersonAt, callPersonOf } from './call-person.ts';
import type { CallService } from './call-service.ts';
import { joinNoteLine, readJoinNote } from './join-note.ts';

const tellMs = 5 * secondMs;
const windowKey = 'pc';
/** A person has a few phones and browsers. All stand in the record, which is written with each line of the call. */
const mostOfOnePc = 20;

interface CallPeer {
  /** Its key in the call. */
  id: string;
  name: string;
}

/** What `calls.reading` says of an answer. */
interface Reading {
  messageId: string;
  on: boolean;
  heardChars?: number;
}

/** The windows of different people, each on its own PC, hear each other directly: their pages carry the sound. */
export class CallPeers {
  readonly #road: SignalRoad;

  constructor(
    private readonly services: Services,
    private readonly calls: CallService,
  ) {
    this.#road = new SignalRoad(services);
    services.devices.register('calls.peer', (params, caller) => this.#answer(asObject(params), caller));
  }

  /** Only this PC's own window has any, while it is in the call. */
  of(chatId: string, callId: string, key: string): { me: string; peers: CallPeer[] } {
    const window = this.calls.who(key);
    const me = windowAddress(window);
    const found = this.calls.rows.find(chatId, callId);
    if (key !== windowKey || found?.state !== 'running' || !isCallParticipant(found.record, window))
      return { me, peers: [] };
    const { pcs } = this.services;
    const colleagues = new Set(pcs.linked().flatMap(({ id }) => (pcs.isOwnPc(id) ? [] : id)));
    const windows = callParticipants(found.record).filter(
      ({ participant, pc = '' }) => participant === `device:${windowKey}` && colleagues.has(pc),
    );
    const peers = new Map(windows.map((peer) => [windowAddress(callKey(peer)), peer.person ?? peer.name]));
    return { me, peers: [...peers].map(([id, name]) => ({ id, name })) };
  }

  /** Whoever was removed from the chat is out of its call: the windows let go of theirs. */
  sendOut(): void {
    const { chats, clock } = this.services;
    for (const { callId, conversationId } of this.calls.running()) {
      const isLastLeft = chats.members(conversationId).length < 2;
      for (const device of this.calls.participants(callId)) {
        const memberId = device.memberId ?? this.#partnerOf(device);
        if (!memberId || chats.isMember(conversationId, memberId)) continue;
        this.calls.write(callId, (record) => {
          const rest = withLeaving(record, device, clock.now());
          return isLastLeft ? withoutOneOfTwo(rest, clock.now()) : rest;
        });
      }
    }
  }

  /** The device of a partner says whose it is as the owner's do, without an id in the chats. */
  #partnerOf({ personId }: CallParticipant): string | undefined {
    const { services } = this;
    return services.people.list().find(({ id }) => id !== humanId && callPersonOf(services, id) === personId)?.id;
  }

  /** Whether the other PC took it. */
  async send(chatId: string, callId: string, key: string, to: string, signal: CallSignal): Promise<boolean> {
    const { me, peers } = this.of(chatId, callId, key);
    if (!peers.some(({ id }) => id === to)) return false;
    const { record } = this.calls.row(chatId, callId);
    try {
      await this.#road.send(record, { conversationId: chatId, callId, from: me, to, data: signal });
      return true;
    } catch (error) {
      const fields = { callId, op: signal.op, error: errorText(error).slice(0, 120) };
      this.services.log.info('call signal not delivered', fields);
      return false;
    }
  }

  /** Whoever was called into it on this PC does not come. */
  async decline(chatId: string, callId: string, { pc, memberId }: { pc?: string; memberId: string }): Promise<void> {
    if (pc === undefined || this.services.pcs.isThisPc(pc)) {
      stayOut(this.services, callId, memberId, { end: 'declined' });
      return;
    }
    const params = { op: 'declined', conversationId: chatId, callId };
    const tell = () => this.services.devices.call(pc, 'calls.peer', params, { timeoutMs: tellMs });
    await guardedAsync(this.services.log, 'declined call not told', tell, { callId });
  }

  /** A device of this PC reads an answer aloud: the PC whose voice gave it learns what was heard. */
  async reads(callId: string, reading: Reading): Promise<void> {
    const { calls, services } = this;
    const { row, record } = calls.openRow(callId) ?? {};
    const holder = record?.pc;
    if (!row || holder === undefined || services.pcs.isThisPc(holder)) {
      this.#heard(callId, reading);
      return;
    }
    if (!services.pcs.isOwnPc(holder) && !isFirst(record, services.pcs.self()?.id)) return;
    const params = { op: 'reading', conversationId: row.conversationId, callId, ...reading };
    const tell = () => services.devices.call(holder, 'calls.peer', params, { timeoutMs: tellMs });
    await guardedAsync(services.log, 'what was heard of a call not told', tell, { callId });
  }

  #heard(callId: string, { messageId, on, heardChars }: Reading): void {
    this.services.calls.voices.main(callId)?.reading(messageId, on, heardChars);
  }

  #answer({ conversationId, callId, ...given }: Record<string, unknown>, caller: string): object {
    const { services, calls } = this;
    if (given.op === 'begin') return callForMember(this.services, asText(conversationId), caller);
    if (typeof conversationId !== 'string' || typeof callId !== 'string')
      throwBadRequest('A call and its chat are needed.');
    const found = calls.rows.find(conversationId, callId);
    if (found?.state !== 'running') throw new OstrelError('not_found', 'That call does not run here.');
    this.#requireMember(conversationId, caller);

    if (given.op === 'note') {
      const note = readJoinNote({ ...given, callId });
      if (note?.device.pc !== caller || found.record.pc !== services.pcs.self()?.id) {
        const message = "Only the device's own PC tells its join, to the PC holding the call.";
        throw new OstrelError('forbidden', message);
      }
      // It tells once more, until it hears that this one knows.
      if (note.left !== isCallParticipant(found.record, callKey(note.device))) return { ok: true };
      if (!note.left && callParticipants(found.record).filter(({ pc }) => pc === caller).length >= mostOfOnePc)
        throw new OstrelError('rate_limited', `At most ${mostOfOnePc} devices of one PC are in a call.`);
      refuseFlood(services, services.pcs.store.get(caller)?.personId ?? '', 'changes');
      services.chats.send(joinNoteLine(conversationId, { ...note, device: this.#asKnown(note.device, caller) }));
      return { ok: true };
    }

    if (given.op === 'declined') {
      const who = callPersonAt(services, caller);
      const called = found.record.called?.find(({ personId }) => personId === who);
      if (called) stayOut(services, callId, called.memberId, { end: 'declined' });
      return { ok: true };
    }

    if (given.op === 'reading') {
      if (!services.pcs.isOwnPc(caller) && !isFirst(found.record, caller))
        throw new OstrelError('forbidden', "Only the person's own devices tell what they heard.");
      const { messageId, on, heardChars } = given;
      this.#heard(callId, {
        messageId: asText(messageId),
        on: on === true,
        ...(typeof heardChars === 'number' && { heardChars }),
      });
      return { ok: true };
    }

    if (given.op !== 'signal') throwBadRequest('Not a call signal for this PC.');
    const { from, to, data } = given;
    return this.#road.take(found.record, { conversationId, callId, from, to, data }, caller);
  }

  /** Whose device it is stands in this company's lists: a member's PC could name the owner. */
  #asKnown({ person, personId, memberId: _, ...device }: CallParticipant, caller: string): CallParticipant {
    const { pcs, people } = this.services;
    const { personId: member = '', name = '' } = pcs.store.get(caller) ?? {};
    if (!member) return dropUndefined({ ...device, person, personId });
    const known = {
      person: people.nameOf(member) ?? name,
      personId: callPersonAt(this.services, caller),
      memberId: member,
    };
    return dropUndefined({ ...device, ...known });
  }

  /** A member's PC speaks only about the chats that its person is in. */
  #requireMember(chatId: string, caller: string): void {
    const { pcs, chats } = this.services;
    const device = pcs.store.get(caller);
    if (device && linkRole(device) !== 'employee') return;
    if (device?.personId && chats.isMember(chatId, device.personId)) return;
    throw new OstrelError('forbidden', 'That person is not in this chat.');
  }
}

/** All people in a call have the agents read to them, and one PC tells of it: a colleague's while the call's person is out. */
function isFirst(record: CallRecord | undefined, pc: string | undefined): boolean {
  const devices = record ? callParticipants(record) : [];
  const first = devices.find(({ memberId }) => memberId === undefined) ?? devices[0];
  return first !== undefined && first.pc === pc;
}

const signalMs = 5 * secondMs;
/** From one person's PC to a window. Whoever speaks in short words tells of one each second. */
const mostAMinute = 300;

interface SentSignal {
  conversationId: string;
  callId: string;
  /** The keys of both windows. */
  from: string;
  to: string;
  data: CallSignal;
}

/**
 * How a signal gets from one person's window to another's. Members' PCs have no link with each other: the company's PC
 * holds their call, and passes on what they tell.
 */
export class SignalRoad {
  readonly #taken: RateLimiter;

  constructor(private readonly services: Pick<Services, 'pcs' | 'devices' | 'clock' | 'bus'>) {
    this.#taken = new RateLimiter(mostAMinute, minuteMs, services.clock);
  }

  /** Resolves once the other window's PC has it. */
  async send({ pc: holder }: CallRecord, signal: SentSignal): Promise<void> {
    const pc = pcOf(signal.to);
    await this.#give(mayLink(this.services.pcs.store.get(pc)) ? pc : (holder ?? pc), signal);
  }

  /** Another PC brings it, for this one's window or to be passed on. */
  take(
    record: CallRecord,
    { data: given, ...sent }: Record<keyof SentSignal, unknown>,
    caller: string,
  ): object | Promise<unknown> {
    const { pcs, bus } = this.services;
    const [from, to, data] = [asText(sent.from), asText(sent.to), readCallSignal(given)];
    const self = pcs.self()?.id;
    const isPassedOn = caller === record.pc && pcs.ofCompany().some(({ id }) => id === caller);
    if (!data || (pcOf(from) !== caller && !isPassedOn)) refuse();
    // Elsewhere the record may not have heard yet who has come.
    const holds = record.pc === self;
    const windows = callParticipants(record).map((device) => windowAddress(callKey(device)));
    if (holds && ![from, to].every((window) => windows.includes(window))) refuse();
    const heard = { conversationId: asText(sent.conversationId), callId: record.id, from, data };
    const isForHere = to === windowAddress(callKey({ pc: self, participant: 'device:pc' }));
    if (!isForHere && (!holds || pcOf(to) === self)) refuse();
    // The one that passes them on calls for many: a flood must not keep the others' away.
    if (!this.#taken.take(`${pcOf(from)} ${to}`))
      throw new OstrelError('rate_limited', 'Too many call signals at once.');
    if (isForHere) {
      bus.emit('calls.signal', heard);
      return { ok: true };
    }
    return this.#give(pcOf(to), { ...heard, to });
  }

  #give(pc: string, signal: SentSignal): Promise<unknown> {
    return this.services.devices.call(pc, 'calls.peer', { op: 'signal', ...signal }, { timeoutMs: signalMs });
  }
}

function refuse(): never {
  throwBadRequest('Not a call signal for this PC.');
}

function pcOf(key: string): string {
  return key.slice(0, key.indexOf('/'));
}
