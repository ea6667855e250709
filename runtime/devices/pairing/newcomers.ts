import { clamp } from '../../../common/clamp.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { tellOfNewDevice } from '../company/tell-of-new-device.ts';

const ns = 'pairing.newcomers';
type Parts = Pick<
  Services,
  'kv' | 'db' | 'clock' | 'bus' | 'pcs' | 'pwa' | 'devices' | 'numbers' | 'notifications' | 'log' | 'people'
>;

/** Longer than the person at the new device is asked for their yes. */
const patienceMs = 10 * minuteMs;

/** The person who was added with a device, or taken back with it. */
interface CameWith {
  made?: string;
  back?: string;
}

/**
 * Devices that were accepted and have not linked yet. One that never does is taken out again, as if it had not been
 * accepted: removed for good, it could not ask again. Should it have its answer after all, that lets it in.
 */
export class Newcomers {
  #timer?: NodeJS.Timeout;
  /** Only between its start and its end does it look by itself. */
  #stop?: () => void;

  constructor(private readonly services: Parts) {}

  start(): void {
    const { bus, kv } = this.services;
    this.#stop = bus.on('device.upserted', ({ id, status }) => {
      if (status === 'online' && kv.delete(ns, id)) tellOfNewDevice(this.services, id);
    });
    this.#look();
  }

  stop(): void {
    this.#stop?.();
    this.#stop = undefined;
    clearTimeout(this.#timer);
  }

  add(deviceId: string, cameWith: CameWith): void {
    const { kv, clock, db } = this.services;
    // It may have asked before, and went down.
    kv.set(ns, deviceId, { ...kv.get<CameWith>(ns, deviceId), ...cameWith }, clock.now());
    db.afterCommit(() => this.#look());
  }

  has(deviceId: string): boolean {
    return this.services.kv.has(ns, deviceId);
  }

  /** `isRefused`: the person there said no. One who only comes late finds their place here as the owner has set it up. */
  takeOut(deviceId: string, isRefused = true): void {
    const { kv, db, pcs, pwa, devices: mesh, numbers, people, log } = this.services;
    // It makes itself a new key whenever it asks.
    if (pcs.store.get(deviceId)?.kind === 'browser') {
      pwa.revoke(deviceId);
      return;
    }
    const cameWith = kv.get<CameWith>(ns, deviceId);
    if (!cameWith) return;
    db.tx(() => {
      kv.delete(ns, deviceId);
      if (!pcs.store.get(deviceId)) return;
      mesh.revoke(deviceId);
      pcs.store.forget(deviceId);
      const { made, back } = isRefused ? cameWith : {};
      const person = numbers.userOf(made ?? back ?? '');
      if (!person || numbers.devices().some(({ user }) => user === person.n)) return;
      if (made) people.neverCame(made);
      else people.revoke(person.ref);
    });
    log.info('accepted device taken out again: it never came', { deviceId });
  }

  #look(): void {
    if (!this.#stop) return;
    const { kv, clock, log } = this.services;
    const now = clock.now();
    for (const { key, updatedAt } of kv.list(ns))
      if (now - updatedAt >= patienceMs) guarded(log, 'newcomer not taken out', () => this.takeOut(key, false));
    clearTimeout(this.#timer);
    const next = Math.min(...kv.list(ns).map(({ updatedAt }) => updatedAt + patienceMs));
    if (Number.isFinite(next))
      this.#timer = setTimeout(() => this.#look(), clamp(next - now, minuteMs, patienceMs)).unref();
  }
}
