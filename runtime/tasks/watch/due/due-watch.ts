import type { Task } from '../../../../common/records/task.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { DueTimer } from '../../due-timer.ts';
import { followUpWaits } from './follow-up-waits.ts';
import { TodoRinger } from './todo-ringer.ts';

const never = Number.POSITIVE_INFINITY;

/** One timer to whichever comes first: a person's to-do that rings, or a wait to follow up. */
export class DueWatch {
  readonly #timer: DueTimer;
  readonly #ringer: TodoRinger;
  #subscriptions: (() => void)[] = [];
  #nextRing = never;
  #nextWait = never;
  #checkingWaits = false;

  constructor(
    private readonly services: Services,
    timers: Timers,
  ) {
    this.#ringer = new TodoRinger(services);
    this.#timer = new DueTimer(
      timers,
      () => services.clock.now(),
      () => this.#doWhatIsDue(),
    );
  }

  start(): void {
    const { bus, host, clock } = this.services;
    this.#subscriptions = [
      bus.on('task.upserted', (task) => this.#noteChange(task)),
      // Another zone or day start moves the rings of to-dos that name only a day.
      bus.on('settings.updated', () => this.#ringBy(clock.now())),
      host.onPower((event) => event === 'resume' && this.#comeBack()),
    ];
    this.#comeBack();
    this.checkWaits();
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    this.#timer.stop();
  }

  nextRing(person?: string): ReturnType<TodoRinger['nextRing']> {
    return this.#ringer.nextRing(person);
  }

  /** Gives the number of to-dos rung. */
  ring(): number {
    const outcome = guarded(this.services.log, 'to-do rings failed', () => this.#ringer.ring());
    this.#nextRing = outcome?.next ?? this.services.clock.now() + minuteMs;
    this.#arm();
    return outcome?.rung ?? 0;
  }

  checkWaits(): void {
    this.#checkingWaits = true;
    const next = guarded(this.services.log, 'could not check a task wait', () => followUpWaits(this.services) ?? never);
    this.#checkingWaits = false;
    this.#nextWait = next ?? this.services.clock.now() + minuteMs;
    this.#arm();
  }

  #comeBack(): void {
    this.#ringer.holdOverdue();
    this.#timer.stop();
    this.ring();
  }

  #doWhatIsDue(): void {
    const now = this.services.clock.now();
    if (this.#nextRing <= now) this.ring();
    if (this.#nextWait <= now) this.checkWaits();
    this.#arm();
  }

  #noteChange(task: Task): void {
    if (task.status !== 'open' && !this.#checkingWaits)
      this.#nextWait = Math.min(this.#nextWait, this.services.clock.now());
    this.#ringBy(this.#ringer.ringTime(task) ?? never);
  }

  #ringBy(at: number): void {
    this.#nextRing = Math.min(this.#nextRing, at);
    this.#arm();
  }

  #arm(): void {
    const at = Math.min(this.#nextRing, this.#nextWait);
    if (this.#subscriptions.length > 0) this.#timer.arm(at === never ? undefined : at);
  }
}
