import { errorText, OstrelError } from '../../../../common/errors.ts';
import { asNumber, asObject } from '../../../../common/json.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { activityForColleague } from '../../../visibility/activity-for-colleague.ts';
import { callTimeoutMs, LiveWorkSender } from './live-work-sender.ts';
import { stopForPc } from './stop-across-pcs.ts';
import { type Entries, takeChanges } from './told-changes.ts';
import { activityOn, entriesHash, entryWire, fromLongForm, longForm, maxRuns } from './wire-entry.ts';

const expireMs = 15 * secondMs;

const wantsWhole = { v: 2, w: 1 };
const taken = { v: 2 };
const gapMs = 500;
/** Whoever hears nothing for three times as long takes the work for ended. */
const pulseMs = 5 * secondMs;

/** Every PC of the person shows the work of them all, and can stop it. A member's shows what the company's agents do for them. */
export class LiveWorkMirror {
  readonly #sender: LiveWorkSender;
  readonly #receiver: LiveWorkReceiver;
  readonly #forMembers: WorkForMembers;
  readonly #fromCompany: LiveWorkReceiver;

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    const { devices, pcs, bus } = services;
    this.#sender = new LiveWorkSender(services, timers);
    this.#forMembers = new WorkForMembers(services, timers);
    const activity = () => agentActivityOf(bus);
    this.#receiver = new LiveWorkReceiver(services, (pc, entries) => activity().showElsewhere(pc, entries), timers);
    // Each of the company's PCs tells of the work on all of them.
    const placed = (entry: LiveActivity) => ({
      ...entry,
      deviceId: pcs.agentElsewhere(entry.agentId) ?? entry.deviceId,
    });
    const showCompanys = (pc: string, entries: LiveActivity[]) => activity().showCompanys(pc, entries.map(placed));
    this.#fromCompany = new LiveWorkReceiver(services, showCompanys, timers);
    devices.register('sync.live', (message, pc) => {
      const from = pcs.store.get(pc);
      if (from && pcs.isFirms(from)) return this.#fromCompany.receive(message, pc);
      this.#refuseOthers(pc, "Live work comes only from the CEO's own PCs.");
      this.#sender.markFresh(pc);
      return this.#receiver.receive(message, pc);
    });
    devices.register('sync.live.cancel', (params, pc) => {
      this.#refuseOthers(pc, "A Stop comes only from the CEO's own PCs.");
      return stopForPc(services, params, pc);
    });
  }

  linkUp(deviceId: string): void {
    if (this.services.pcs.isOwnPc(deviceId)) this.#sender.linkUp(deviceId);
    else this.#forMembers.linkUp(deviceId);
  }

  linkDown(deviceId: string): void {
    this.#sender.linkDown(deviceId);
    this.#forMembers.linkDown(deviceId);
    for (const receiver of [this.#receiver, this.#fromCompany]) receiver.forget(deviceId);
  }

  stop(): void {
    this.#sender.stop();
    this.#forMembers.stop();
    for (const receiver of [this.#receiver, this.#fromCompany]) receiver.forgetAll();
  }

  #refuseOthers(pc: string, text: string): void {
    if (!this.services.pcs.isOwnPc(pc)) throw new OstrelError('forbidden', text);
  }
}

interface Held {
  entries: Entries;
  s: number;
  timer: unknown;
}

/** Shows here which turns run on other PCs. */
class LiveWorkReceiver {
  readonly #held = new Map<string, Held>();

  constructor(
    private readonly services: Pick<Services, 'log'>,
    private readonly show: (pc: string, entries: LiveActivity[]) => void,
    private readonly timers: Timers = unrefTimers,
  ) {}

  /** `w` in the answer asks for the whole list. */
  receive(message: unknown, pc: string): { v: number; w?: number } {
    const { runs, s, c, h } = asObject(message);
    const held = this.#held.get(pc);
    const number = asNumber(s);
    if (Array.isArray(runs) && number !== undefined) {
      const entries = runs.slice(0, maxRuns).flatMap((run) => fromLongForm(run) ?? []);
      this.#take(pc, new Map(entries.map((entry) => [entry.i, entry])), number);
      return taken;
    }
    if (Array.isArray(c)) {
      if (!held) return wantsWhole;
      const next = takeChanges(held.entries, held.s, c);
      this.#take(pc, next.entries, next.s);
      return next.isWhole ? taken : wantsWhole;
    }
    if (number === undefined || typeof h !== 'string') return taken;
    if (held) this.#take(pc, held.entries, held.s);
    return held?.s === number && entriesHash(held.entries) === h ? taken : wantsWhole;
  }

  forget(pc: string): void {
    const held = this.#held.get(pc);
    this.timers.clear(held?.timer);
    this.#held.delete(pc);
    if (held?.entries.size) this.show(pc, []);
  }

  forgetAll(): void {
    for (const pc of [...this.#held.keys()]) this.forget(pc);
  }

  #take(pc: string, entries: Entries, s: number): void {
    const before = this.#held.get(pc);
    this.timers.clear(before?.timer);
    const expire = () => {
      this.services.log.info('live work of a PC expired', { peer: pc });
      this.forget(pc);
    };
    this.#held.set(pc, { entries, s, timer: entries.size > 0 ? this.timers.set(expire, expireMs) : undefined });
    if (entriesHash(before?.entries ?? new Map()) === entriesHash(entries)) return;
    const activities = [...entries.values()].map((entry) => activityOn(pc, entry));
    this.show(pc, activities);
  }
}

/** Tells members' PCs which of the company's agents are at work: what each member's phone would show. */
class WorkForMembers {
  /** By PC, what it was told last. */
  readonly #told = new Map<string, string>();
  readonly #stopFollowing: () => void;
  #timer: unknown;
  #pulse: unknown;
  #s = 0;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#stopFollowing = services.bus.on('agent.activity', () => {
      if (this.#told.size > 0) this.#timer ??= timers.set(() => this.#tellAll(), gapMs);
    });
  }

  linkUp(pcId: string): void {
    const { pcs } = this.services;
    const pc = pcs.store.get(pcId);
    if (!pc || pcs.isMembers() || pcs.isOwnPc(pcId) || pcs.memberAt(pc) === undefined) return;
    this.#told.set(pcId, '[]');
    this.#tell(pcId);
  }

  linkDown(pcId: string): void {
    this.#told.delete(pcId);
  }

  stop(): void {
    this.#stopFollowing();
    for (const timer of [this.#timer, this.#pulse]) this.timers.clear(timer);
    this.#told.clear();
  }

  #tellAll(): void {
    this.timers.clear(this.#timer);
    this.#timer = undefined;
    for (const pcId of this.#told.keys()) this.#tell(pcId);
  }

  #tell(pcId: string, isPulse = false): void {
    const { pcs, devices, bus, log } = this.services;
    const pc = pcs.store.get(pcId);
    const personId = pc && pcs.memberAt(pc);
    if (!personId) return;
    const activity = agentActivityOf(bus);
    const shown = activityForColleague(this.services, personId, [...activity.snapshot(), ...activity.elsewhere()]);
    // What runs on their own PC they see there.
    const entries = shown.filter(({ deviceId }) => deviceId !== pcId).flatMap((entry) => entryWire(entry) ?? []);
    const runs = entries.slice(0, maxRuns).map(longForm);
    const text = JSON.stringify(runs);
    if (text === this.#told.get(pcId) && !isPulse) return;
    this.#told.set(pcId, text);
    if (runs.length > 0) this.#pulse ??= this.timers.set(() => this.#tellAgain(), pulseMs);
    devices
      .call(pcId, 'sync.live', { runs, s: ++this.#s }, { timeoutMs: callTimeoutMs })
      .catch((error: unknown) => log.debug("work not shown on a member's PC", { peer: pcId, error: errorText(error) }));
  }

  #tellAgain(): void {
    this.#pulse = undefined;
    for (const [pcId, text] of this.#told) if (text !== '[]') this.#tell(pcId, true);
  }
}
