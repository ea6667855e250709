import { errorText } from '../../../../common/errors.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { activityForColleague } from '../../../visibility/activity-for-colleague.ts';
import { callTimeoutMs } from './live-work-sender.ts';
import { entryWire, longForm, maxRuns } from './wire-entry.ts';

const gapMs = 500;
/** Whoever hears nothing for three times as long takes the work for ended. */
const pulseMs = 5 * secondMs;

/** Tells members' PCs which of the company's agents are at work: what each member's phone would show. */
export class WorkForMembers {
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
    if (!pc || pcs.isMembers() || pcs.isOwn(pcId) || pcs.memberAt(pc) === undefined) return;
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
