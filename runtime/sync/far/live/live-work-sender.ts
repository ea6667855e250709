import { clamp } from '../../../../common/clamp.ts';
import { errorText } from '../../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { changesBetween } from './told-changes.ts';
import { entriesHash, entryWire, longForm, maxRuns, type WireEntry } from './wire-entry.ts';

export const callTimeoutMs = 15 * secondMs;
const gapMs = 500;
const pulseMs = 5 * secondMs;

interface Receiver {
  /** It holds a whole list of ours, and follows changes. */
  isFresh: boolean;
  /** The last call did not arrive. */
  isMissed: boolean;
  waiting: Set<'whole' | 'pulse'>;
  queue: SerialQueue;
}

/** Tells the person's other PCs which turns run on this one. */
export class LiveWorkSender {
  #s = 0;
  #held = new Map<string, WireEntry>();
  #sentAt = Number.NEGATIVE_INFINITY;
  #timer: unknown;
  #pulse: unknown;
  #stopFollowing?: () => void;
  readonly #receivers = new Map<string, Receiver>();

  constructor(
    private readonly services: Pick<Services, 'bus' | 'clock' | 'devices' | 'log' | 'pcs'>,
    private readonly timers: Timers = unrefTimers,
  ) {}

  /** Follows this PC's turns from the first PC on that can hear of them. */
  linkUp(pc: string): void {
    this.#stopFollowing ??= this.services.bus.on('agent.activity', () => this.#changed());
    this.#receivers.delete(pc);
    this.#flush();
    this.#queue(pc, 'whole');
  }

  linkDown(pc: string): void {
    this.#receivers.delete(pc);
  }

  stop(): void {
    this.#stopFollowing?.();
    this.#stopFollowing = undefined;
    for (const timer of [this.#timer, this.#pulse]) this.timers.clear(timer);
    this.#receivers.clear();
  }

  markFresh(pc: string): void {
    this.#receiver(pc).isFresh = true;
    this.#pace();
  }

  #receiver(pc: string): Receiver {
    const known = this.#receivers.get(pc);
    const receiver = known ?? { isFresh: false, isMissed: false, waiting: new Set(), queue: new SerialQueue() };
    this.#receivers.set(pc, receiver);
    return receiver;
  }

  #targets(): string[] {
    const { pcs, devices } = this.services;
    return pcs.own().flatMap(({ id }) => (devices.isOnline(id) ? id : []));
  }

  #running(): Map<string, WireEntry> {
    const entries = agentActivityOf(this.services.bus)
      .snapshot()
      .flatMap((activity) => entryWire(activity) ?? []);
    return new Map(entries.slice(0, maxRuns).map((entry) => [entry.i, entry]));
  }

  /** An end is told at once, all else in its turn. */
  #changed(): void {
    const running = this.#running();
    const hasEnded = [...this.#held.keys()].some((id) => !running.has(id));
    if (this.#timer && !hasEnded) return;
    this.timers.clear(this.#timer);
    // The clock may have been set back meanwhile.
    const wait = hasEnded ? 0 : clamp(this.#sentAt + gapMs - this.services.clock.now(), 0, gapMs);
    this.#timer = this.timers.set(() => this.#flush(), wait);
  }

  #flush(): void {
    this.timers.clear(this.#timer);
    this.#timer = undefined;
    this.#sentAt = this.services.clock.now();
    const running = this.#running();
    const changes = changesBetween(this.#held, running).map((change) => ({ s: ++this.#s, ...change }));
    this.#held = running;
    if (changes.length > 0)
      for (const pc of this.#targets()) this.#queue(pc, this.#receiver(pc).isFresh ? { c: changes } : 'whole');
    this.#pace();
  }

  /** While turns run, or a PC has missed something, each PC compares now and then. */
  #pace(): void {
    const isNeeded = () => this.#held.size > 0 || [...this.#receivers.values()].some(({ isMissed }) => isMissed);
    if (this.#pulse || !this.#stopFollowing || !isNeeded() || this.#targets().length === 0) return;
    this.#pulse = this.timers.set(() => {
      this.#pulse = undefined;
      if (!this.#stopFollowing || !isNeeded()) return;
      for (const pc of this.#targets()) {
        const { isMissed, isFresh } = this.#receiver(pc);
        if (isMissed) this.#queue(pc, 'whole');
        else if (isFresh && this.#held.size > 0) this.#queue(pc, 'pulse');
      }
      this.#pace();
    }, pulseMs);
  }

  #queue(pc: string, what: 'whole' | 'pulse' | JsonObject): void {
    const receiver = this.#receiver(pc);
    const kind = typeof what === 'string' ? what : undefined;
    if (kind && receiver.waiting.has(kind)) return;
    if (kind) receiver.waiting.add(kind);
    const pulse = kind === 'pulse' ? { s: this.#s, h: entriesHash(this.#held) } : undefined;
    void receiver.queue.run(() => {
      if (kind) receiver.waiting.delete(kind);
      const message = kind === 'whole' ? { runs: [...this.#held.values()].map(longForm), s: this.#s } : (pulse ?? what);
      // It may have gone and come back meanwhile.
      return this.#receivers.get(pc) === receiver ? this.#post(pc, receiver, message) : Promise.resolve();
    });
  }

  async #post(pc: string, receiver: Receiver, message: unknown): Promise<void> {
    const { devices, log } = this.services;
    try {
      const { v, w } = asObject(await devices.call(pc, 'sync.live', message, { timeoutMs: callTimeoutMs }));
      receiver.isMissed = false;
      if (v === 2) receiver.isFresh = true;
      if (w && this.#receivers.get(pc) === receiver) this.#queue(pc, 'whole');
    } catch (error) {
      receiver.isMissed = true;
      log.info('live work not sent', { peer: pc, error: firstChars(errorText(error), 200) });
    }
    this.#pace();
  }
}
