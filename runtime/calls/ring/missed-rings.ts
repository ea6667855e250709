import { missedCallsTag } from '../../../common/notices.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { ringerName } from './ring-alerts.ts';

/** What other PCs have to tell after a night comes in pieces. */
const restMs = 2 * secondMs;
const since = ['calls', 'ringsSince'] as const;

/** Tells the person of rings that were over before this PC, asleep or off, heard of them. */
export class MissedRings {
  #missed: { why: string; name: string; conversationId: string }[] = [];
  #timer: unknown;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers,
  ) {}

  /** What rang before the first start here is history, which a company's new PC gets too. */
  seed(): void {
    const { kv, clock } = this.services;
    if (kv.get<number>(...since) === undefined) kv.set(...since, clock.now(), clock.now());
  }

  add(conversationId: string, { startedAt, ring }: CallRecord): void {
    const { services, timers } = this;
    if (!ring || startedAt < (services.kv.get<number>(...since) ?? Number.POSITIVE_INFINITY)) return;
    this.#missed.push({ conversationId, why: ring.why, name: ringerName(services, ring.by) });
    timers.clear(this.#timer);
    this.#timer = timers.set(() => this.#tell(), restMs);
  }

  stop(): void {
    this.timers.clear(this.#timer);
  }

  #tell(): void {
    const missed = this.#missed;
    this.#missed = [];
    const [first] = missed;
    if (!first) return;
    const names = [...new Set(missed.map(({ name }) => name))].join(', ');
    const one = { title: `Missed call from ${first.name}`, body: first.why, conversationId: first.conversationId };
    const notice =
      missed.length === 1 ? one : { title: `${missed.length} missed calls`, body: names, route: '#/calls' };
    this.services.notifications.showHere({ kind: 'important', tag: missedCallsTag, ...notice });
  }
}
