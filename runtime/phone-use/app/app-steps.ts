import { randomBytes } from 'node:crypto';
import type { AttachedPhone, PhoneStepReply } from '../../../common/devices/phone-use.ts';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { stageOfRun } from '../../../common/records/run.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { EventBus } from '../../storage/event-bus.ts';
import { phonesText, type StepOptions } from '../phone-records.ts';
import { noAnswer, refusalOf, wentOffline } from './step-failures.ts';

const idleMs = 15 * secondMs;
const mostJobs = 64;

interface WaitingStep {
  deviceId: string;
  job?: string;
  /** How often the phone had lost a connection when the step was sent. */
  drops: number;
  isFile: boolean;
  acts: boolean;
}

export interface AppStep {
  op: string;
  args: object;
  deadlineMs?: number;
  /** It may change something on the phone. */
  acts?: boolean;
}

const usualMs = 20 * secondMs;

/** Sends steps to the phones' apps, and brings each its answer. */
export class AppSteps {
  readonly phones: AttachedPhones;
  readonly #waiting: PendingCalls<WaitingStep>;
  readonly #jobs: PhoneJobs;
  readonly #stops: (() => void)[];

  constructor(
    private readonly bus: EventBus,
    nameOf: (deviceId: string) => string | undefined,
    timers: Timers = unrefTimers,
  ) {
    this.phones = new AttachedPhones(nameOf);
    this.#jobs = new PhoneJobs(timers, (job, deviceId) => {
      if (this.phones.get(deviceId)) bus.emit('phoneUse.request', { deviceId, id: newId(), op: 'done', args: {}, job });
    });
    this.#waiting = new PendingCalls({
      timers,
      timeout: (step, ms) => noAnswer(step, ms, this.phones.drops(step.deviceId) !== step.drops),
      settled: ({ job }) => job && this.#rest(job),
    });
    this.#stops = [
      bus.on('phoneUse.attached', (phone) => this.#attached(phone)),
      bus.on('phoneUse.reply', (reply) => this.#answer(reply)),
      bus.on('run.upserted', (run) => {
        if (stageOfRun(run) === 'over') this.#jobs.finish(run.id);
      }),
    ];
  }

  ask(deviceId: string, step: AppStep, { signal, job, by = '', chat }: StepOptions = {}): Promise<unknown> {
    const { op, args, deadlineMs = usualMs, acts = false } = step;
    const send = (id: string | number) => {
      if (job) this.#jobs.used(job, deviceId);
      const name = firstChars(oneLine(by), 60);
      const given = { ...(job && { job }), ...(name && { by: name }), ...(chat && { chat }) };
      this.bus.emit('phoneUse.request', { deviceId, id: String(id), op, args, deadlineMs, ...given });
    };
    return this.#waiting.call(send, {
      id: newId(),
      meta: { deviceId, job, drops: this.phones.drops(deviceId), isFile: op === 'files', acts },
      deadline: deadlineMs,
      signal,
      stopped: () => new OstrelError('cancelled', 'Cancelled.'),
    });
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    this.#waiting.close(new OstrelError('unavailable', 'Tamsel is shutting down.'));
    this.#jobs.stop();
  }

  /** A file's step waits on: the phone may come back before its time is over. */
  #attached(phone: AttachedPhone): void {
    if (!this.phones.take(phone)) return;
    this.#waiting.close(wentOffline, ({ deviceId, isFile }) => deviceId === phone.deviceId && !isFile);
  }

  #answer({ deviceId, id, result, error }: PhoneStepReply): void {
    const step = this.#waiting.metaOf(id);
    if (step?.deviceId !== deviceId) return;
    if (error) this.#waiting.refuse(id, refusalOf(error, step.isFile));
    else this.#waiting.answer(id, result);
  }

  #rest(job: string): void {
    if (!this.#waiting.waiting().some(({ meta }) => meta.job === job)) this.#jobs.rests(job);
  }
}

function newId(): string {
  return `pu_${randomBytes(8).toString('hex')}`;
}

interface Attached extends Pick<AttachedPhone, 'model' | 'screen' | 'ready'> {
  /** How many open connections offer it. */
  connections: number;
}

/** The phones whose app offers them to agents. */
class AttachedPhones {
  readonly #phones = new Map<string, Attached>();
  readonly #drops = new Map<string, number>();

  constructor(readonly nameOf: (deviceId: string) => string | undefined) {}

  /** Says whether the phone is gone with this. */
  take({ deviceId, on, again, model, screen, ready }: AttachedPhone): boolean {
    const known = this.#phones.get(deviceId);
    if (on) {
      this.#phones.set(deviceId, {
        model: model ?? known?.model,
        screen: screen ?? known?.screen,
        ready: ready ?? known?.ready,
        connections: (known?.connections ?? 0) + (again ? 0 : 1),
      });
      return false;
    }
    if (!known) return false;
    this.#drops.set(deviceId, this.drops(deviceId) + 1);
    known.connections--;
    return known.connections === 0 && this.#phones.delete(deviceId);
  }

  /** How often it has lost a connection. */
  drops(deviceId: string): number {
    return this.#drops.get(deviceId) ?? 0;
  }

  get(deviceId: string): Attached | undefined {
    return this.#phones.get(deviceId);
  }

  ids(): string[] {
    return [...this.#phones.keys()];
  }

  pick(serial?: string): string {
    if (serial) {
      if (this.#phones.has(serial)) return serial;
      const text = `Phone ${serial} is not connected through the Tamsel app right now. The step was not sent.`;
      throw new OstrelError('not_found', text);
    }
    const [id, ...others] = this.ids();
    if (others.length > 0) {
      const named = phonesText(this.ids().map((serial) => ({ serial, name: this.nameOf(serial) })));
      throw new OstrelError('conflict', `Several phones are connected (${named}); pass serial.`);
    }
    return id ?? throwUnavailable('No phone is connected through the Tamsel app right now. The step was not sent.');
  }
}

/** Which turn uses which phones, so that a phone can show when an agent is done with it. */
class PhoneJobs {
  readonly #phones = new Map<string, Set<string>>();
  readonly #idle = new Map<string, unknown>();

  constructor(
    private readonly timers: Timers,
    private readonly done: (job: string, deviceId: string) => void,
  ) {}

  used(job: string, deviceId: string): void {
    this.#wake(job);
    const phones = this.#phones.get(job) ?? new Set();
    this.#phones.delete(job);
    keepNewest(this.#phones.set(job, phones.add(deviceId)), mostJobs);
  }

  /** Its last step has ended; without another one soon, it is done. */
  rests(job: string): void {
    this.#wake(job);
    if (this.#phones.has(job))
      this.#idle.set(
        job,
        this.timers.set(() => this.finish(job), idleMs),
      );
  }

  finish(job: string): void {
    this.#wake(job);
    const phones = this.#phones.get(job) ?? [];
    this.#phones.delete(job);
    for (const deviceId of phones) this.done(job, deviceId);
  }

  stop(): void {
    for (const job of [...this.#idle.keys()]) this.#wake(job);
  }

  #wake(job: string): void {
    this.timers.clear(this.#idle.get(job));
    this.#idle.delete(job);
  }
}
