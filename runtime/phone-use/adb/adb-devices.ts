import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type PhoneDevice, phonesText } from '../phone-records.ts';
import type { Adb } from './adb.ts';

const freshMs = 1 * secondMs;
const nonePresent =
  'No Android phone is connected over ADB. Pair one with wireless debugging (phone.pair, skill phone-adb), or connect it by USB with USB debugging on.';

/** The phones that adb reaches. */
export class AdbDevices {
  /** The serials of those that were ready. */
  attached: string[] = [];
  /** Why the last look failed, after which nobody knows whether there are any. */
  problem: string | undefined;
  #recent: { devices: PhoneDevice[]; at: number } | undefined;

  constructor(
    private readonly adb: Adb,
    private readonly onChange: () => void,
  ) {}

  async list(timeoutMs = 15 * secondMs): Promise<PhoneDevice[]> {
    const { stdout } = await this.adb.run(['devices', '-l'], { timeoutMs, maxBytes: 256 * 1024 }).catch((error) => {
      this.problem = errorText(error);
      throw error;
    });
    this.problem = undefined;
    const devices = readDevices(stdout);
    this.#recent = { devices, at: performance.now() };
    this.#setAttached(devices.filter(isReady).map(({ serial }) => serial));
    return devices;
  }

  /** The phone that a step is for. */
  async pick(serial?: string): Promise<string> {
    const recent = this.#recent && performance.now() - this.#recent.at < freshMs ? this.#recent.devices : [];
    if (serial && recent.some((device) => device.serial === serial && isReady(device))) return serial;
    const devices = await this.list();
    if (serial) {
      const device = devices.find((one) => one.serial === serial);
      if (device) return ready(device);
      const listed = devices.map((one) => one.serial).join(', ') || 'none';
      throw new OstrelError('not_found', `Phone ${serial} is not connected. Connected: ${listed}.`);
    }
    const usable = devices.filter(isReady);
    if (usable.length > 1) {
      throw new OstrelError('conflict', `Several phones are connected (${phonesText(usable)}); pass serial.`);
    }
    return ready(usable[0] ?? devices[0] ?? throwUnavailable(nonePresent));
  }

  joined(serial: string): void {
    this.#setAttached([...new Set([...this.attached, serial])]);
  }

  left(serial: string): void {
    this.#recent = undefined;
    this.#setAttached(this.attached.filter((one) => one !== serial));
  }

  #setAttached(serials: string[]): void {
    const next = serials.sort();
    if (isDeepStrictEqual(next, this.attached)) return;
    this.attached = next;
    this.onChange();
  }
}

function readDevices(output: string): PhoneDevice[] {
  return output.split(/\r?\n/).flatMap((line) => {
    const [serial, state, ...more] = line.trim().split(/\s+/);
    if (!serial || !state || /^\s*(?:List of devices|\*)/.test(line)) return [];
    const facts = new Map(more.map((fact) => [fact.replace(/:.*/, ''), fact.replace(/^[^:]*:/, '')]));
    const [model, product, transport] = ['model', 'product', 'transport_id'].map((name) => facts.get(name));
    return dropUndefined({ serial, state, model: model?.replaceAll('_', ' '), product, transport });
  });
}

export function isReady({ state }: PhoneDevice): boolean {
  return state === 'device';
}

function ready(device: PhoneDevice): string {
  const { serial, state } = device;
  if (isReady(device)) return serial;
  throwUnavailable(
    state === 'unauthorized'
      ? `Phone ${serial} has not allowed this PC yet: unlock it and accept the debugging prompt.`
      : `Phone ${serial} is ${state}. Reconnect it (wireless debugging ports change after a restart).`,
  );
}
