import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { WokenBy } from '../../tasks/wakes/wake.ts';
import { colleaguesNow } from '../../visibility/turn-now.ts';

interface Waiter {
  agentId: string;
  conversationId?: string;
  taskId?: string;
  wokenBy?: WokenBy[];
}

const seriesMs = 30 * minuteMs;
const maxDelayMs = 16 * minuteMs;

/** Wakes the agents whose calls did not reach a PC once it has stayed online for a while, the longer the more it flaps. */
export class DeviceBackWaker {
  readonly #pending = new Map<string, { waiters: Map<string, Waiter>; timer?: unknown }>();
  readonly #series = new Map<string, { wakes: number; last: number }>();
  readonly #subscriptions: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#subscriptions = [
      services.bus.on('device.upserted', (device) => this.#seen(device)),
      // When a PC comes back, numbers may be merged before the wakes are due.
      services.bus.on('ids.moved', ({ ids }) => this.#follow(new Map(ids))),
    ];
  }

  /** Says whether the agent will hear of it: that takes a chat or a task to wake it in. */
  wakeWhenBack(deviceId: string, { ...waiter }: Waiter): boolean {
    waiter.wokenBy = colleaguesNow().map((id) => ({ id }));
    if (!waiter.conversationId && !waiter.taskId) return false;
    const { waiters = new Map<string, Waiter>(), timer } = this.#pending.get(deviceId) ?? {};
    this.timers.clear(timer);
    this.#pending.set(deviceId, { waiters: waiters.set(`${waiter.agentId}\0${subjectOf(waiter)}`, waiter) });
    return true;
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const { timer } of this.#pending.values()) this.timers.clear(timer);
  }

  #seen({ id, name, status }: Pick<Device, 'id' | 'name' | 'status'>): void {
    const pending = this.#pending.get(id);
    if (!pending) return;
    if (status === 'online') {
      pending.timer ??= this.timers.set(() => this.#wake(id, name), this.#backWakeDelay(id));
    } else {
      this.timers.clear(pending.timer);
      pending.timer = undefined;
    }
  }

  #follow(moves: ReadonlyMap<string, string>): void {
    const moved = (id: string) => moves.get(id) ?? id;
    for (const { waiters } of this.#pending.values()) {
      for (const waiter of waiters.values()) {
        waiter.agentId = moved(waiter.agentId);
        waiter.conversationId = waiter.conversationId && moved(waiter.conversationId);
        waiter.taskId = waiter.taskId && moved(waiter.taskId);
      }
    }
  }

  #wake(deviceId: string, name: string): void {
    const { wakes, clock, log } = this.services;
    for (const waiter of this.#pending.get(deviceId)?.waiters.values() ?? []) {
      const wake = {
        ...waiter,
        note: `${name} is reachable again.`,
        coalesceKey: `device-back:${deviceId}:${subjectOf(waiter)}`,
      };
      guarded(log, 'device-back wake not queued', () => wakes.wake({ ...wake, reason: 'event' }));
    }
    this.#pending.delete(deviceId);
    this.#series.set(deviceId, { wakes: this.#recentWakes(deviceId) + 1, last: clock.now() });
  }

  #backWakeDelay(deviceId: string): number {
    return Math.min(minuteMs * 2 ** this.#recentWakes(deviceId), maxDelayMs);
  }

  #recentWakes(deviceId: string): number {
    const series = this.#series.get(deviceId);
    return series && this.services.clock.now() - series.last < seriesMs ? series.wakes : 0;
  }
}

function subjectOf({ conversationId, taskId }: Waiter): string {
  return conversationId ?? `task:${taskId}`;
}
