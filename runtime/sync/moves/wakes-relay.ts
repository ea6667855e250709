import { linkRole } from '../../../common/devices/link-role.ts';
import { newId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { type Origin, originScheduleId } from '../../../common/origin.ts';
import type { Device } from '../../../common/records/device.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextTaskRouteOf, setNextTaskRoute } from '../../models/next-model.ts';
import { areAnswered, leaveUnread, unreadLines } from '../../org/agent-texts/unread-lines.ts';
import { deliverHandedOver } from '../../org/delivery/handed-over.ts';
import { besideUnaddressed } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { reminderKey } from '../../tasks/schedules/fire-schedule.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';
import { isNewsOfMail, leaveMail } from '../../tasks/wakes/mail-wakes.ts';
import type { Unsigned, WakeRequest, WakeTrips } from '../../tasks/wakes/wake.ts';
import { forgetLinesOfWakes, keepLinesOfWake, linesOfWake } from '../../turns/end/seen-to.ts';
import { signedWake } from '../../turns/input/words-of.ts';
import { isRetryNote } from '../../turns/retry-note.ts';
import { comeBackForWords } from './come-back.ts';
import { leftLines, stillLeft } from './left-lines.ts';
import { leftNote } from './move-lines.ts';
import { routeFromWire, type WakeWire, wakeFromWire, wakeToWire } from './wake-wire.ts';
import { wakeByCompany, wakeByMember, wakeForMember } from './wakes-of-members.ts';

/** The wakes that were sent and not confirmed yet, by PC. Only that one gets them again: it may hold them already. */
const sentNamespace = 'wakes.sent';
/** How many PCs a wake had passed when it was here last. */
const knownNamespace = 'wakes.known';
const rememberedMs = 30 * dayMs;
const atOnce = 200;

/**
 * Brings each wake to the PC where its agent works, once. One that comes to the wrong PC is queued there and travels on,
 * for agents move while their wakes are under way.
 */
export class WakesRelay {
  readonly #sending = new Set<string>();

  constructor(
    private readonly services: Services,
    /** An agent's wakes wait until it has left. */
    private readonly isLeaving: (agentId: string) => boolean,
  ) {}

  attach(): () => void {
    const { scheduler, kv, clock } = this.services;
    kv.deleteOlder(knownNamespace, clock.now() - rememberedMs);
    forgetLinesOfWakes(this.services, clock.now() - rememberedMs);
    return scheduler.onDueWakes((agentIds) => {
      for (const agentId of agentIds) void this.pass(agentId);
    });
  }

  /** Sends on what waits here for an agent that works on another PC. */
  async pass(agentId: string): Promise<void> {
    const { pcs, devices, log } = this.services;
    const pcId = pcs.agentElsewhere(agentId);
    if (!pcId || this.isLeaving(agentId)) return;
    const pc = pcs.store.get(pcId);
    const comesBack = () => pc !== undefined && comeBackForWords(this.services, agentId, pc);
    if (guarded(log, 'agent not called back', comesBack, { agentId }) || !devices.isOnline(pcId)) return;
    guarded(log, 'wakes not sent on', () => this.#pack(agentId, pcId), { agentId });
    await this.send(pcId);
  }

  /** Sends the PC all that waits for it. */
  async resume(pcId: string): Promise<void> {
    const { agents } = this.services;
    for (const { id, deviceId } of agents.list({ includeArchived: true })) if (deviceId === pcId) await this.pass(id);
    await this.send(pcId);
  }

  /** Sends what was packed for the PC, until it has confirmed all. */
  async send(pcId: string): Promise<void> {
    if (this.#sending.has(pcId)) return;
    this.#sending.add(pcId);
    await guardedAsync(this.services.log, 'wakes not sent on', () => this.#sendAll(pcId), { peer: pcId });
    this.#sending.delete(pcId);
  }

  /** That PC was removed, or has been away for long: what it never confirmed is done elsewhere, unless the agent still works there. */
  takeBack(pcId: string): void {
    const { db, kv, clock, wakes, pcs } = this.services;
    for (const { key, value: wire } of kv.list<WakeWire>(sentNamespace, `${pcId}/`)) {
      const isRemoved = pcs.store.get(pcId)?.revokedAt !== undefined;
      if (!wire || (!isRemoved && pcs.agentElsewhere(wire.agentId) === pcId)) continue;
      // As if it had been there and come back: should the PC still send it on, it is known here.
      const request = wakeFromWire({ ...wire, ...onceMore(wire) }, clock.now());
      db.tx(() => {
        kv.delete(sentNamespace, key);
        if (!request) return;
        this.#know(request.trips);
        wakes.wake(signedWake(this.services, request));
      });
    }
  }

  /** The peer method "sync.wakes". */
  receive(params: unknown, caller: string): { ok: true } {
    const { db, pcs, sync } = this.services;
    const pc = pcs.linked().find(({ id }) => id === caller);
    if (!pc) return { ok: true };
    db.tx(() => {
      for (const wire of asObjects(asObject(params).wakes).slice(0, atOnce)) this.#take(wire, pc);
    });
    sync.records.toDisk();
    return { ok: true };
  }

  #pack(agentId: string, pcId: string): void {
    const { db, kv, wakes, clock, pcs } = this.services;
    const pc = pcs.store.get(pcId);
    const isMembers = pc !== undefined && linkRole(pc) === 'employee';
    db.tx(() => {
      // In the order of their ids, they come as they wait here.
      for (const [place, wake] of wakes.waiting([agentId]).entries()) {
        const shown = isMembers ? wakeForMember(this.services, pc.personId, wake) : wake;
        if (!shown) continue;
        const ownId = singleReminder(db, wake.origin)?.wakeId ?? newId('wt', clock.now() + place);
        const wire = wakeToWire(shown, ownId, clock.now());
        const { reason, conversationId: chatId } = shown;
        if ((reason === 'message' || reason === 'retry') && chatId && !isMembers) {
          const lines = [...linesOfWake(this.services, wake.trips), ...unreadLines(this.services, agentId, chatId)];
          wire.lines = [...new Set(lines)];
          Object.assign(wire, leftLines(this.services, agentId, wire.lines));
        }
        if (shown.taskId) wire.route = nextTaskRouteOf(kv, agentId, shown.taskId);
        this.#know(Object.fromEntries([wire, ...(wire.joined ?? [])].map(({ id, hop }) => [id, hop])));
        // It may have come around while the same PC still owes its word for the first time.
        kv.set(sentNamespace, `${pcId}/${wire.id}/${wire.hop}`, wire, clock.now());
        if (wake.origin) leaveMail(this.services, wake.origin);
        wakes.done([wake.id]);
      }
    });
  }

  async #sendAll(pcId: string): Promise<void> {
    const { db, kv, sync } = this.services;
    for (;;) {
      const sent = kv.list<WakeWire>(sentNamespace, `${pcId}/`).slice(0, atOnce);
      if (sent.length === 0) return;
      sync.records.toDisk();
      if (!(await sync.links.after(pcId, 'sync.wakes', { wakes: sent.map(({ value }) => value) }))) return;
      db.tx(() => {
        for (const { key } of sent) kv.delete(sentNamespace, key);
      });
    }
  }

  /** Only the person's own PCs are taken at their word. */
  #admitted(given: Unsigned<WakeRequest>, pc: Device): Unsigned<WakeRequest> | undefined {
    const { pcs } = this.services;
    if (pcs.isOwnPc(pc.id)) return given;
    return pcs.roleOf(pc) === 'employer'
      ? wakeByCompany(this.services, given)
      : wakeByMember(this.services, pcs.memberAt(pc), given);
  }

  #take(wire: JsonObject, pc: Device): void {
    const { clock, agents, wakes, db, pcs } = this.services;
    const caller = pc.id;
    const isOwn = pcs.isOwnPc(caller);
    const given = wakeFromWire(isOwn ? wire : { ...wire, call: undefined }, clock.now());
    const request = given && this.#admitted(given, pc);
    if (!request || !agents.get(request.agentId)) return;
    const { agentId, reason, conversationId, trips } = request;
    const news = trips && this.#news(request, trips, caller);
    if (trips && !news) return;
    this.#know(trips);
    if (!isNewsOfMail(this.services, request)) return;
    const lines = Array.isArray(wire.lines) && isOwn ? wire.lines.map(asText) : [];
    const isForLines = (reason === 'message' || reason === 'retry') && isForLinesAlone(request);
    const isLeft = isOwn && stillLeft(this.services, agentId, new Map([[caller, wire]])).length > 0;
    if (isForLines && !isLeft && areAnswered(this.services, agentId, lines)) return;
    if (conversationId && lines.length > 0) leaveUnread(this.services, agentId, conversationId, lines);
    if (news && lines.length > 0) keepLinesOfWake(this.services, news, lines);
    const wake = signedWake(this.services, { ...request, trips: news });
    wakes.wake(wake);
    if (request.taskId && isOwn)
      setNextTaskRoute(this.services.kv, agentId, request.taskId, { ...routeFromWire(wire), at: clock.now() });
    if (reason !== 'message' || !conversationId || pcs.agentElsewhere(agentId)) return;
    db.afterCommit(() => deliverHandedOver(this.services, agentId, conversationId, wake.wokenBy));
  }

  /** The trips that did not come here before. */
  #news(request: Unsigned<WakeRequest>, trips: WakeTrips, caller: string): WakeTrips | undefined {
    const news = Object.entries(trips).filter(([id, hop]) => {
      const known = this.services.kv.get<number>(knownNamespace, id);
      return (known === undefined || known < hop) && !this.#isTwin(request, caller, hop, known);
    });
    return news.length > 0 ? Object.fromEntries(news) : undefined;
  }

  /**
   * The PCs could not see each other, and both let the agent's reminder fire. One of the two wakes stays: the one here, or
   * if it has left already and they passed each other, that of the PC with the lower id.
   */
  #isTwin(
    { agentId, origin, coalesceKey = '' }: Unsigned<WakeRequest>,
    caller: string,
    hop: number,
    known?: number,
  ): boolean {
    const { db, wakes, pcs } = this.services;
    if (!singleReminder(db, origin)?.firedHere || wakes.hasKey(agentId, coalesceKey)) return false;
    return known === undefined || (known === hop - 1 && (pcs.self()?.id ?? '') < caller);
  }

  #know(trips: WakeTrips = {}): void {
    const { kv, clock } = this.services;
    for (const [id, hop] of Object.entries(trips))
      kv.set(knownNamespace, id, Math.max(hop, kv.get<number>(knownNamespace, id) ?? 0), clock.now());
  }
}

/** What a wake of this origin reminds of, if that happens only once. Its wake has the same id on all PCs. */
function singleReminder(db: Database, origin: Origin | undefined) {
  const schedules = new ScheduleStore(db);
  const { id, spec } = schedules.get(originScheduleId(origin) ?? '') ?? {};
  if (!id || !spec || !isOnceSpec(spec)) return undefined;
  const at = Math.ceil(spec.at);
  return { wakeId: `${reminderKey(id)}:${at}`, firedHere: schedules.hasRun(id)(at) };
}

/** What the wake adds to its lines is at most that a turn for them was cut off. */
function isForLinesAlone({ note }: Pick<WakeRequest, 'note'>): boolean {
  return besideUnaddressed(note).every((text) => text === leftNote || isRetryNote(text));
}

function onceMore({ hop, joined }: WakeWire): Pick<WakeWire, 'hop' | 'joined'> {
  return { hop: hop + 1, joined: joined?.map((other) => ({ ...other, hop: other.hop + 1 })) };
}
