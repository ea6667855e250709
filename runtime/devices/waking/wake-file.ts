import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { relayAddress } from '../relay-address.ts';
import { mayWakeThisPc } from './may-wake.ts';
import { type WakeKey, wakeKeyOf } from './wake-key.ts';

/** What the helper that waits while the app is closed goes by. Without others who may wake this PC, it waits for what is due. */
interface WakeRecord {
  v: 1;
  relay?: string;
  key?: WakeKey;
  /** Who may wake this PC. */
  pins?: { fp: string; pub: string }[];
}

type Needs = Pick<
  Services,
  'kv' | 'clock' | 'settings' | 'outside' | 'pcs' | 'numbers' | 'devices' | 'bus' | 'log' | 'paths' | 'rootWatcher'
>;

const maxPins = 64;
const settleMs = 2 * secondMs;

/** Keeps `wake.json` in step with devices and settings. */
export class WakeFile {
  readonly #path: string;
  /** Null stands for no file. */
  #written?: string | null;
  #timer?: unknown;
  #stops: (() => void)[] = [];

  constructor(
    private readonly services: Needs,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#path = join(services.paths.data, 'wake.json');
  }

  start(): void {
    const { bus } = this.services;
    const later = () => {
      this.#timer ??= this.timers.set(() => {
        this.#timer = undefined;
        this.#keep();
      }, settleMs);
    };
    this.#stops = [bus.on('device.upserted', later), bus.on('settings.updated', later)];
    this.#keep();
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    this.timers.clear(this.#timer);
  }

  /** Also over what somebody else made of the file. Says whether there is one now. */
  write(): boolean {
    return this.#keep(true) ?? false;
  }

  #keep(always = false): boolean | undefined {
    return guarded(this.services.log, 'wake helper file not kept', () => {
      const record = wakeRecord(this.services);
      const text = record ? `${JSON.stringify(record)}\n` : null;
      if (!always && text === this.#written) return text !== null;
      this.#written = undefined;
      if (text) writeFileAtomic(this.#path, text, this.services.rootWatcher);
      else rmSync(this.#path, { force: true });
      this.#written = text;
      return text !== null;
    });
  }
}

/** Nothing where the person wants nothing to start the closed app. */
function wakeRecord(services: Needs): WakeRecord | undefined {
  if (services.settings.get().devices.wakeHelper === false) return undefined;
  const relay = relayAddress(services);
  if (!relay) return { v: 1 };
  const pins = services.pcs.store
    .list({ kinds: ['pc', 'phone'], whose: 'everybody' })
    .sort((a, b) => Number(b.kind === 'pc') - Number(a.kind === 'pc'))
    .flatMap((device) => (mayWakeThisPc(services, device) ? [{ fp: device.fingerprint, pub: device.publicKey }] : []));
  return pins.length > 0 ? { v: 1, relay, key: wakeKeyOf(services), pins: pins.slice(0, maxPins) } : { v: 1 };
}
