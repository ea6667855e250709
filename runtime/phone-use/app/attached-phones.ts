import type { AttachedPhone } from '../../../common/devices/phone-use.ts';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';

interface Attached extends Pick<AttachedPhone, 'model' | 'screen' | 'ready'> {
  /** How many open connections offer it. */
  connections: number;
}

/** The phones whose app offers them to agents. */
export class AttachedPhones {
  readonly #phones = new Map<string, Attached>();
  readonly #drops = new Map<string, number>();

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
      throw new OstrelError('conflict', `Several phones are connected (${this.ids().join(', ')}); pass serial.`);
    }
    return id ?? throwUnavailable('No phone is connected through the Tamsel app right now. The step was not sent.');
  }
}
