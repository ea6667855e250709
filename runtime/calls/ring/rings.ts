import { callParticipants } from '../../../common/calls/call-participants.ts';
import { saidReason } from '../../../common/calls/ring-reason.ts';
import { isCallRecord } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { CalledPerson, CallRecord, CallRing, ListedCall } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { type Timers, timerDelay } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';
import { wordsOfChat } from '../../turns/input/words-of.ts';
import { lastingWords, wordsFor } from '../../visibility/whose-words.ts';
import { callPersonHere } from '../log/call-person.ts';
import type { CallRow } from '../log/call-rows.ts';
import type { CallService } from '../log/call-service.ts';
import { hasLeftChat } from '../words/voice-agent.ts';
import { calledIntoCall, listedCall, ringOf } from './listed-call.ts';
import { MissedRings } from './missed-rings.ts';
import { alertHere, alertInPages, ringerName, ringNotice, ringOver } from './ring-alerts.ts';
import { clearRing, personsTargets, ringBody, ringTag } from './ring-push.ts';
import { openingsOf, ringReasons } from './ring-reasons.ts';
import { ringWaiting } from './ring-request.ts';
import { isPcUsed } from './ring-targets.ts';
import { postRing, type Ringer, type RingRequest, ringPhones, ringReason } from './start-ring.ts';

const followedMs = 2 * hourMs;
/** What ended longer ago is no news, such as after a long sleep. */
const newsMs = 5 * minuteMs;
const endsKept = 100;

interface Followed extends CallRow {
  timer?: unknown;
}

/** Agents ring the person here. Every PC follows the calls' rows, so all of them ring and stop together. */
export class Rings {
  readonly #followed = new Map<string, Followed>();
  /** The rings that this PC began. */
  readonly #begun = new Set<string>();
  /** Rings for wherever the person is, and that is here. */
  readonly #whereUsed = new Set<string>();
  #ended: string[] = [];
  /** The ends of rings into running calls that the person has declined here. */
  #declined: string[] = [];
  #shown = '';
  readonly #missed: MissedRings;
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly calls: CallService,
    private readonly timers: Timers,
  ) {
    const { bus } = services;
    const follow = (line: Message) => {
      if (isCallRecord(line)) this.calls.rows.hear(() => this.#follow(line.id));
    };
    this.#missed = new MissedRings(services, timers);
    this.#stops = [
      bus.on('message.created', (line) => {
        follow(line);
        this.#takeMissed(line);
      }),
      // No timer runs while this PC sleeps.
      services.host.onPower((event) => {
        if (event === 'resume') for (const { row } of [...this.#followed.values()]) this.#follow(row.id);
      }),
      bus.on('message.updated', follow),
      bus.on('message.removed', ({ id }) => this.#forget(id)),
      bus.onMany('device.upserted', () => this.emit()),
      bus.on('work.state', ({ stopped }) => {
        // This PC may have been removed from the company.
        this.emit();
        // Who waited for the end of a Stop rings now.
        if (!stopped && !this.ringing()) ringWaiting(services);
      }),
    ];
    calls.current = (chatId) => this.current(chatId);
  }

  /** At start-up: takes up what rings or runs. */
  seed(): void {
    this.#missed.seed();
    const since = this.services.clock.now() - followedMs;
    for (const { id } of this.services.chats.messageStore.openCallRows(since)) this.#follow(id, false);
    // The ring that they waited for may have ended while this PC was off.
    if (!this.ringing()) queueMicrotask(() => ringWaiting(this.services));
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    this.#missed.stop();
    for (const { timer } of this.#followed.values()) this.timers.clear(timer);
    this.#followed.clear();
  }

  /** Rings the devices, and answers while they ring. */
  async ring(request: RingRequest): Promise<{ callId: string; until: number }> {
    const { services, calls } = this;
    const begun = postRing(services, calls.rows, request);
    this.#begun.add(begun.record.id);
    await guardedAsync(services.log, 'ring push failed', () => ringPhones(services, begun, request.everyPhone));
    return { callId: begun.record.id, until: begun.record.ring.until };
  }

  /** The person is in a call that another PC of theirs holds. */
  isBusyElsewhere(): boolean {
    const { pcs } = this.services;
    return this.#inState('running').some(({ record }) => !pcs.isThisPc(record.pc) && this.#hasPerson(record));
  }

  /** The call that rings now for this PC's person or a partner, with all who ring. */
  ringing(
    person = this.services.pcs.person(),
  ): { callId: string; conversationId: string; agents: string[] } | undefined {
    const found = this.#allRinging().find(({ record: { ring } }) => (ring?.person ?? humanId) === person);
    if (!found?.record.ring) return undefined;
    const { by, also = [] } = found.record.ring;
    return { callId: found.record.id, conversationId: found.row.conversationId, agents: [by, ...also] };
  }

  /** The agent rings along. False when the ring is over. */
  joinRing(callId: string, ringer: Ringer): boolean {
    const { agentId } = ringer;
    const ringing = () => this.#allRinging().find(({ record }) => record.id === callId);
    const found = ringing();
    if (!found) return false;
    const written = this.calls.rows.update(found.row.id, (record) => {
      const { ring, agents = [] } = record;
      if (!ring || ring.by === agentId || ring.also?.includes(agentId)) return record;
      const also = [...(ring.also ?? []), agentId];
      const alsoFor = [...(ring.alsoFor ?? []), ringReason(this.services, ringer)];
      return {
        ...record,
        ring: { ...ring, also, alsoFor },
        agents: [...agents.filter((id) => id !== agentId), agentId],
      };
    });
    const now = ringing();
    if (now?.record.ring && this.calls.isOwnRing(now.record)) this.#tell(now, now.record.ring);
    return written;
  }

  /** The chat's running call, else the one that rings there. */
  current(chatId: string): { callId: string; state: 'ringing' | 'running' } | undefined {
    for (const state of ['running', 'ringing'] as const) {
      const found = this.#inState(state).find(({ row }) => row.conversationId === chatId);
      if (found) return { callId: found.record.id, state };
    }
    return undefined;
  }

  /** The call runs on a PC in reach. */
  runs(callId: string): boolean {
    return this.#inState('running').some(({ record }) => record.id === callId);
  }

  decline(callId: string, { name }: { name: string }): void {
    const running = this.#followed.get(callId);
    const called = running && this.#calledInto(running);
    if (called) {
      this.#declined = [...this.#declined, endOf(running, called)].slice(-endsKept);
      const { row, record } = running;
      const { memberId } = called;
      void this.services.calls.peers.decline(row.conversationId, callId, { pc: record.pc, memberId });
      this.emit();
      return;
    }
    const found = this.#ringing(callId);
    const at = this.services.clock.now();
    const declined = (record: CallRecord) =>
      record.ring ? { ...record, endedAt: at, ring: { ...record.ring, declined: { at, name } } } : record;
    if (found && this.calls.rows.update(found.row.id, declined)) return;
    throw new OstrelError('conflict', 'This call no longer rings.', { details: { callId } });
  }

  /** The rings that agents of this PC began, for whomever, or one of them, or that one for this chat. */
  endOwn({ agentId, chatId }: { agentId?: string; chatId?: string } = {}): void {
    const { clock, pcs } = this.services;
    for (const { row, record } of this.#allRinging()) {
      const { ring } = record;
      if (!ring || !pcs.isThisPc(record.pc)) continue;
      if (chatId !== undefined && chatId !== row.conversationId) continue;
      const without = (ids: readonly string[] = []) => ids.filter((id) => id !== agentId);
      if ((agentId ?? ring.by) === ring.by) this.calls.rows.update(row.id, (now) => ({ ...now, endedAt: clock.now() }));
      else if (agentId && ring.also?.includes(agentId))
        this.calls.rows.update(row.id, ({ agents, ...now }) => ({
          ...now,
          agents: without(agents),
          ring: now.ring && {
            ...now.ring,
            also: without(now.ring.also),
            alsoFor: now.ring.alsoFor?.filter(({ by }) => by !== agentId),
          },
        }));
    }
  }

  /** After an answer: posts what each agent that rang says first, and gives it. */
  answered(chatId: string, callId: string): { say: string; by: string }[] {
    const ring = this.calls.record(chatId, callId)?.ring;
    return ring ? sayFirst(this.services, { chatId, callId }, ring) : [];
  }

  /** What rings or runs now. */
  live(personId = callPersonHere(this.services)): ListedCall[] {
    return [...this.#inState('ringing'), ...this.#inState('running')].map((followed) => {
      const { present = [], ring } = followed.record;
      const called = this.#calledInto(followed);
      if (called) return calledIntoCall(followed, called, alertInPages(this.services, ringOf(called)));
      const isChosen = ring?.alert ?? ring?.devices ?? ring?.urgent;
      const isMeant = this.#whereUsed.has(followed.record.id);
      const alert =
        ring && isChosen !== undefined
          ? alertInPages(this.services, isMeant ? alsoHere(this.services, ring) : ring)
          : undefined;
      return listedCall(this.services, followed, { personId, present, alert });
    });
  }

  /** Tells the pages, when something has changed for them. */
  emit(): void {
    const calls = this.live();
    const shown = JSON.stringify(calls);
    if (shown === this.#shown) return;
    this.#shown = shown;
    this.services.bus.emit('calls.live', { calls });
  }

  #follow(rowId: string, isNews = true): void {
    const { services, calls, timers } = this;
    const found = calls.rows.byId(rowId);
    if (!found) {
      this.#forget(rowId);
      return;
    }
    const { record, state } = found;
    const { id, ring } = record;
    const before = this.#followed.get(id);
    timers.clear(before?.timer);
    const isOpenHere = state === 'ringing' || (state === 'running' && services.pcs.isThisPc(record.pc));
    if (before?.state === 'ringing' && !isOpenHere) calls.rows.markOpen(rowId, false);

    if (state === 'ringing' && ring) {
      const left = timerDelay(ring.until, services.clock.now());
      this.#followed.set(id, { ...found, timer: timers.set(() => this.#follow(rowId), left) });
      if (!before && isNews && calls.isOwnRing(record)) this.#ringHere(found, ring);
    } else if (state === 'running') {
      const called = this.#calledInto(found);
      const lookAgain = () => this.#follow(rowId);
      const left = called && timerDelay(called.until, services.clock.now());
      this.#followed.set(id, { ...found, timer: left === undefined ? undefined : timers.set(lookAgain, left) });
      // Their phones hear of it from the PC that calls.
      if (called && isNews && !(before && this.#calledInto(before))) {
        const ring = ringOf(called);
        this.#notify(id, called.by, called.agentId === undefined ? called.why : ringBody(ring), ring);
      }
      const others = [...this.#inState('ringing'), ...this.#inState('running')];
      if (isNews && this.#hasPerson(record)) keepOneCall(services, calls, found, others);
    } else this.#followed.delete(id);

    if (state === 'missed' && record.endedAt === undefined) {
      // The PC that rang writes down that nobody came.
      if (services.pcs.isThisPc(record.pc)) calls.rows.update(rowId, (now) => ({ ...now, endedAt: ring?.until }));
    } else if (ring && state !== 'ringing' && (calls.isOwnRing(record) || services.pcs.isThisPc(record.pc)))
      this.#over(found, ring);
    else if (before?.state === 'ringing' && state !== 'ringing') queueMicrotask(() => ringWaiting(services));
    this.emit();
  }

  /** It rang on the person's other PCs alone. */
  #takeMissed(line: Message): void {
    const found = isCallRecord(line) ? this.calls.rows.byId(line.id) : undefined;
    if (found?.state !== 'missed' || !this.calls.isOwnRing(found.record)) return;
    this.#missed.add(line.conversationId, found.record);
  }

  #forget(rowId: string): void {
    for (const [id, found] of this.#followed) {
      const { row, record, state, timer } = found;
      if (row.id !== rowId) continue;
      this.timers.clear(timer);
      this.#followed.delete(id);
      if (state === 'ringing' && record.ring) this.#over({ ...found, state: 'ended' }, record.ring);
      this.emit();
    }
  }

  #tell(found: CallRow, ring: CallRing): void {
    this.services.bus.emit('notify', ringNotice(this.services, found, ring));
  }

  #ringHere(found: CallRow, ring: CallRing): void {
    this.#notify(found.record.id, ringerName(this.services, ring.by), ringBody(ring), ring);
    this.#tell(found, ring);
    if (ring.whereUsed && !alertHere(this.services, ring)) void this.#ringWhereUsed(found.record.id, ring);
  }

  /** The PC that rings could not know that the person sits at this one. */
  async #ringWhereUsed(callId: string, ring: CallRing): Promise<void> {
    if (!(await isPcUsed(this.services)) || !this.#ringing(callId)) return;
    this.#whereUsed.add(callId);
    this.#notify(callId, ringerName(this.services, ring.by), ringBody(ring), alsoHere(this.services, ring));
    this.emit();
  }

  #notify(callId: string, by: string, body: string, ring: CallRing): void {
    const { host, log } = this.services;
    const alert = alertHere(this.services, ring);
    const notice = { title: `${by} calls`, body, tag: ringTag(callId) };
    const silent = alert === 'display' && { silent: true };
    if (alert) void guardedAsync(log, 'ring not shown', () => host.notify({ ...notice, ...silent }));
  }

  /** The ring is over on every PC; the one that rang tells the agent. */
  #over({ row, record, state }: CallRow, ring: CallRing): void {
    const { services } = this;
    const { id: callId, endedAt, pc, participant } = record;
    const at = ring.answeredAt ?? ring.declined?.at ?? endedAt ?? ring.until;
    if (this.#ended.includes(callId) || services.clock.now() - at > newsMs) return;
    this.#ended = [...this.#ended, callId].slice(-endsKept);
    this.#whereUsed.delete(callId);
    services.bus.emit('notify', ringOver(services, { row, id: callId }, ring));
    queueMicrotask(() => ringWaiting(services));

    const began = this.#begun.delete(callId) || (services.pcs.isThisPc(pc) && participant.startsWith('agent:'));
    if (began) tellRinger(services, { row, record, state }, ring);
  }

  /** A colleague, or an agent of theirs, calls this PC's person into the running call. */
  #calledInto(call: CallRow): CalledPerson | undefined {
    if (call.state !== 'running' || this.#hasPerson(call.record)) return undefined;
    const own = callPersonHere(this.services);
    const now = this.services.clock.now();
    const rings = (called: CalledPerson) => called.until > now && !this.#declined.includes(endOf(call, called));
    return call.record.called?.find((called) => called.personId === own && rings(called));
  }

  #hasPerson(record: CallRecord): boolean {
    const own = callPersonHere(this.services);
    return callParticipants(record).some(({ personId }) => personId === own);
  }

  /** For whomever. */
  #allRinging(): Followed[] {
    const now = this.services.clock.now();
    return [...this.#followed.values()].filter(
      ({ state, record }) => state === 'ringing' && now < (record.ring?.until ?? 0),
    );
  }

  #inState(state: 'ringing' | 'running'): Followed[] {
    return [...this.#followed.values()].filter((found) => found.state === state && this.#goesOn(found));
  }

  /** The record of a call may say for days that it runs, while the PC that held it is out of reach. */
  #goesOn({ row, state, record }: Followed): boolean {
    const { pcs, devices, clock } = this.services;
    const { pc, ring } = record;
    if (state === 'ringing') return clock.now() < (ring?.until ?? 0) && this.calls.isOwnRing(record);
    return (
      pcs.isThisPc(pc) || (pc !== undefined && devices.isOnline(pc) && !isClosedHere(this.services, row.conversationId))
    );
  }

  #ringing(callId: string): Followed | undefined {
    return this.#inState('ringing').find(({ record }) => record.id === callId);
  }
}

function alsoHere({ pcs }: Pick<Services, 'pcs'>, ring: CallRing): CallRing {
  return { ...ring, devices: [...(ring.devices ?? []), pcs.self()?.id ?? 'pc'] };
}

function endOf({ record }: Pick<CallRow, 'record'>, { until }: CalledPerson): string {
  return `${record.id} ${until}`;
}

/** The person is in this call, and a chat has one. `others` ring or run, wherever. */
function keepOneCall(services: Services, calls: CallService, call: CallRow, others: readonly CallRow[]): void {
  const { conversationId: chatId } = call.row;
  const inChat = others.filter(({ row }) => row.conversationId === chatId);
  const at = services.clock.now();
  for (const { row, record } of inChat) {
    const { ring, pc } = record;
    if (!ring || ring.answeredAt !== undefined || !services.pcs.isThisPc(pc)) continue;
    // Who rang them there has them now.
    calls.rows.update(row.id, (now) => ({ ...now, endedAt: at, ring: { ...ring, answeredAt: at } }));
    queueMicrotask(() => sayFirst(services, { chatId, callId: call.record.id }, ring));
  }

  // PCs that did not hear of each other opened one each: the person is where they called last.
  const age = ({ record: { startedAt, id } }: CallRow) => `${startedAt} ${id}`;
  const running = inChat.filter(({ state }) => state === 'running').sort((a, b) => (age(a) < age(b) ? 1 : -1));
  for (const { record } of running.slice(1)) if (calls.holds(record.id)) queueMicrotask(() => calls.leave(record.id));
}

/** On the PC that rang: takes the ring off the phones, and wakes the agent when nobody came. */
function tellRinger(services: Services, { row, record, state }: CallRow, ring: CallRing): void {
  const { conversationId } = row;
  const { by, why, declined, person = humanId, also = [] } = ring;
  const callId = record.id;
  const shown = { title: `${ringerName(services, by)} calls`, body: why, tag: ringTag(callId) };
  void guardedAsync(services.log, 'ring notices not cleared', async () =>
    clearRing(services, await personsTargets(services, person), { callId, conversationId, ...shown }),
  );
  if (state !== 'declined' && state !== 'missed') return;
  const coalesceKey = chatCoalesceKey(conversationId);
  const reasons = ringReasons(ring);
  const tell = (agentId: string, note: string) => {
    const behind = reasons.find((one) => one.by === agentId)?.behind;
    const wokenBy = behind ? wordsFor(behind) : lastingWords(wordsOfChat(services, agentId, conversationId));
    services.wakes.wake({ agentId, reason: 'message', conversationId, note, coalesceKey, wokenBy });
  };
  if (hasLeftChat(services, conversationId, by)) {
    const note = `The call in which I rang along ended, as ${ringerName(services, by)} is gone. I call the person myself when it still matters.`;
    for (const agentId of also) tell(agentId, note);
    return;
  }
  for (const agentId of [by, ...also]) {
    const wanted = reasons.find((one) => one.by === agentId);
    const why = saidReason(wanted?.why);
    const mine = why ? `my call about "${why.replaceAll('"', "'")}"` : 'my call';
    const about = wanted ? mine : 'the call in which I rang along';
    const what = declined
      ? `The person declined ${about} on ${declined.name || 'a device'}.`
      : `Nobody picked up ${about}.`;
    tell(agentId, `${what} I write what I wanted in this chat, or call again later when it still matters.`);
  }
}

/** Who rang without a word of what for says it now. */
export function askRingers({ calls }: Services, callId: string, ring: CallRing): void {
  const { hub, toAgents } = calls.live;
  const call = hub.get(callId);
  const openings = openingsOf(ring);
  const text = 'They picked up, and I say now what I call for.';
  for (const { by, behind = [] } of ringReasons(ring))
    if (call && !openings.some((one) => one.by === by)) toAgents.speakUp(call, by, { text, whose: wordsFor(behind) });
}

/** The agents that rang open the call, who rang first before the others. Gives their words. */
export function sayFirst(
  services: Services,
  { chatId, callId }: { chatId: string; callId: string },
  ring: CallRing,
): { say: string; by: string }[] {
  askRingers(services, callId, ring);
  return openingsOf(ring).map(({ by, behind = [], say }) => {
    const body = services.secrets.redact(say);
    const name = ringerName(services, by);
    const call = { id: callId, participant: `agent:${by}`, name, voice: 'talker' } as const;
    const meta = { via: 'voice', call, ...(behind.length > 0 && { behind }) } as const;
    const line = { conversationId: chatId, authorId: by, body, meta };
    guarded(services.log, 'call opening line not stored', () => services.chats.send(line), { callId });
    return { say: body, by };
  });
}
