import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { signedWake } from '../../turns/input/words-of.ts';
import { storedWords, type WhoseWords } from '../../visibility/whose-words.ts';

interface Waiter {
  agentId: string;
  conversationId?: string;
  taskId?: string;
  wokenBy: WhoseWords;
}

const seriesMs = 30 * minuteMs;
const maxDelayMs = 16 * minuteMs;

/** By PC, agent and subject. An agent was told that it will hear, so this outlives the runtime. */
const namespace = 'device-back';

/** Wakes the agents whose calls did not reach a PC once it has stayed online for a while, the longer the more it flaps. */
export class DeviceBackWaker {
  readonly #timers = new Map<string, unknown>();
  readonly #series = new Map<string, { wakes: number; last: number }>();
  readonly #unsubscribe: () => void;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#unsubscribe = services.bus.on('device.upserted', (device) => this.#seen(device));
  }

  /** Says whether the agent will hear of it: that takes a chat or a task to wake it in. */
  wakeWhenBack(deviceId: string, waiter: Waiter): boolean {
    const { kv, clock } = this.services;
    if (!waiter.conversationId && !waiter.taskId) return false;
    this.#stopTimer(deviceId);
    kv.set(namespace, `${deviceId}:${waiter.agentId}:${subjectOf(waiter)}`, waiter, clock.now());
    return true;
  }

  stop(): void {
    this.#unsubscribe();
    for (const deviceId of this.#timers.keys()) this.#stopTimer(deviceId);
  }

  #stopTimer(deviceId: string): void {
    this.timers.clear(this.#timers.get(deviceId));
    this.#timers.delete(deviceId);
  }

  #seen({ id, name, status, revokedAt }: Pick<Device, 'id' | 'name' | 'status' | 'revokedAt'>): void {
    if (revokedAt !== undefined) this.services.kv.deletePrefix(namespace, `${id}:`);
    if (status !== 'online') this.#stopTimer(id);
    else if (!this.#timers.has(id) && this.services.kv.list(namespace, `${id}:`).length > 0)
      this.#timers.set(
        id,
        this.timers.set(() => this.#wake(id, name), this.#backWakeDelay(id)),
      );
  }

  #wake(deviceId: string, name: string): void {
    const { wakes, clock, log, kv, db } = this.services;
    this.#stopTimer(deviceId);
    const waiting = guarded(log, 'who waits for a device not read', () => kv.list<Waiter>(namespace, `${deviceId}:`));
    for (const { key, value: waiter } of waiting ?? []) {
      const wake = () =>
        db.tx(() => {
          kv.delete(namespace, key);
          if (!waiter) return;
          const coalesceKey = `device-back:${deviceId}:${subjectOf(waiter)}`;
          const about = { ...waiter, wokenBy: storedWords(waiter.wokenBy), coalesceKey };
          wakes.wake(signedWake(this.services, { ...about, reason: 'event', note: `${name} is reachable again.` }));
        });
      guarded(log, 'device-back wake not queued', wake);
    }
    this.#series.set(deviceId, { wakes: this.#recentWakes(deviceId) + 1, last: clock.now() });
  }

  #backWakeDelay(deviceId: string): number {
    return Math.min(minuteMs * 2 ** this.#recentWakes(deviceId), maxDelayMs);
  }

  #recentWakes(deviceId: string): number {
    const series = this.#series.get(deviceId);
    return series && Math.abs(this.services.clock.now() - series.last) < seriesMs ? series.wakes : 0;
  }
}

function subjectOf({ conversationId, taskId }: Waiter): string {
  return conversationId ?? `task:${taskId}`;
}
