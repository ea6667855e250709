import { errorText } from '../../../common/errors.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { defaultDay } from '../../../common/settings/settings.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { addDays, clockMinutes, localDate, localInstant } from '../../../common/time/local-time.ts';
import { longestTimerMs, type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import { isSwitchedOn } from '../../turns/dispatch/is-switched-on.ts';

type Why = 'mains' | 'night' | 'turns';

const longestNightMs = 10 * hourMs;

/** Keeps this PC from sleeping while agents work, on mains power, and at night while work waits. */
export class KeepAwake {
  #turns = 0;
  #onBattery = false;
  /** When this night's hold ends. */
  #nightUntil?: number;
  /** The end of a night whose hold was used up. */
  #spentUntil?: number;
  #why?: Why;
  #release?: () => void;
  #failure?: string;
  #timer?: unknown;
  #checkWaits = false;
  #stops: (() => void)[] = [];

  constructor(
    private readonly services: Pick<
      Services,
      'bus' | 'clock' | 'host' | 'log' | 'agents' | 'pcs' | 'settings' | 'wakes' | 'workStop'
    >,
    private readonly timers: Timers = unrefTimers,
  ) {}

  get holding(): boolean {
    return this.#release !== undefined;
  }

  /** Why the last try to hold came to nothing. */
  get failure(): string | undefined {
    return this.holding ? undefined : this.#failure;
  }

  start(): void {
    const { bus, host, wakes } = this.services;
    this.#turns = agentActivityOf(bus).snapshot().filter(isTurnHere).length;
    this.#stops = [
      wakes.onChange(() => this.#checkSoon()),
      bus.on('agent.activity', ({ active }) => {
        this.#turns = active.filter(isTurnHere).length;
        this.#checkSoon();
      }),
      bus.on('settings.updated', () => this.#check()),
      bus.on('work.state', () => this.#checkSoon()),
      host.onPower((event) => {
        if (event === 'ac' || event === 'battery') this.#onBattery = event === 'battery';
        if (['ac', 'battery', 'resume', 'unlock'].includes(event)) this.#check();
      }),
    ];
    this.#checkSoon();
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
    this.timers.clear(this.#timer);
    this.#hold(undefined);
  }

  /** Many changes come at once. */
  #checkSoon(): void {
    if (this.#checkWaits) return;
    this.#checkWaits = true;
    this.timers.set(() => {
      this.#checkWaits = false;
      if (this.#stops.length > 0) this.#check();
    }, 0);
  }

  #check(): void {
    const { clock, settings } = this.services;
    const now = clock.now();
    const current = settings.get();
    const isOn = current.preferences.keepPcAwake;
    const night = nightEnd(now, current);
    if (this.#nightUntil !== undefined && now >= this.#nightUntil) {
      this.#spentUntil = night ?? now;
      this.#nightUntil = undefined;
    }
    const isSpent = this.#spentUntil !== undefined && now < this.#spentUntil;
    const holdsNight = isOn && night !== undefined && !isSpent && this.#hasWorkBefore(night);
    this.#nightUntil = holdsNight ? (this.#nightUntil ?? Math.min(night, now + longestNightMs)) : undefined;

    if (isOn && !this.#onBattery) this.#hold('mains');
    else if (holdsNight) this.#hold('night');
    else this.#hold(this.#turns > 0 ? 'turns' : undefined);

    this.timers.clear(this.#timer);
    const next = this.#nightUntil ?? (night === undefined ? nextNight(now, current) : isSpent && this.#spentUntil);
    if (next) this.#timer = this.timers.set(() => this.#check(), Math.min(next - now, longestTimerMs));
  }

  /** What waits for the person's Resume, for a paused agent or for another PC would wait all night. */
  #hasWorkBefore(end: number): boolean {
    const { wakes, agents, pcs, workStop } = this.services;
    return !workStop.holds('turns') && wakes.dueAgents(end - 1).some((id) => isSwitchedOn({ pcs }, agents.get(id)));
  }

  #hold(why: Why | undefined): void {
    const { host } = this.services;
    if (!why) {
      // It was held until now.
      if (this.#release) this.#failure = undefined;
      this.#release?.();
      this.#release = undefined;
    } else if (!this.#release) {
      try {
        this.#release = host.keepAwake('Tamsel keeps this device awake', (why) => {
          this.#release = undefined;
          this.#failed(why);
          this.#tell(undefined);
        });
      } catch (error) {
        this.#failed(errorText(error));
      }
    }
    this.#tell(this.#release && why);
  }

  /** The next check tries again, and what a system cannot do is said once. */
  #failed(why: string): void {
    if (why !== this.#failure) this.services.log.info('keepAwake failed', { error: why });
    this.#failure = why;
  }

  /** Each turn holds for a while, and the log need not say so. */
  #tell(why: Why | undefined): void {
    const before = this.#why;
    this.#why = why;
    const told = why ?? before;
    if (why === before || ![why, before].some((one) => one === 'mains' || one === 'night')) return;
    const until = why === 'night' && this.#nightUntil ? { until: new Date(this.#nightUntil).toISOString() } : {};
    this.services.log.info(why ? 'keeping this device awake' : 'no longer keeping this device awake', {
      why: told,
      ...until,
    });
  }
}

/** When the night that is now ends; nothing by day. */
function nightEnd(now: number, settings: Zoned): number | undefined {
  const today = localDate(now, settings.profile.timezone);
  const nights = [addDays(today, -1), today].map((date) => nightOf(date, settings));
  return nights.find(({ from, to }) => from <= now && now < to)?.to;
}

function nextNight(now: number, settings: Zoned): number {
  const today = localDate(now, settings.profile.timezone);
  const { from } = nightOf(today, settings);
  return from > now ? from : nightOf(addDays(today, 1), settings).from;
}

/** The night that begins on that date. */
function nightOf(date: string, { day, profile }: Zoned): { from: number; to: number } {
  const start = minutesOf(day.workEnd, defaultDay.workEnd);
  const end = minutesOf(day.planAt, defaultDay.planAt);
  return {
    from: localInstant(date, start, profile.timezone),
    to: localInstant(end > start ? date : addDays(date, 1), end, profile.timezone),
  };
}

function minutesOf(text: string, usual: string): number {
  return clockMinutes(text) ?? clockMinutes(usual) ?? 0;
}

type Zoned = Pick<Settings, 'day' | 'profile'>;

function isTurnHere({ deviceId, background }: LiveActivity): boolean {
  return !deviceId && !background;
}
