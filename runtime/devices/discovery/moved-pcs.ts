import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { type DiscoveryHello, searchLan } from './lan-discovery.ts';

/**
 * PCs tell each other their new addresses over their link. A new router gives all of them new ones at once, so whoever cannot
 * be reached is looked for on the network. What answers there proves nothing yet: the link does. So its addresses are
 * dialled, and take the place of none that the PC itself has told.
 */
export class MovedPcs {
  #lookedAt = -Infinity;
  #answered = new Map<string, string[]>();

  constructor(
    private readonly services: Pick<Services, 'pcs' | 'clock' | 'log'>,
    private readonly targets?: readonly string[],
  ) {}

  /** Where somebody has answered as that PC. */
  addresses({ id }: Pick<Device, 'id'>): string[] {
    return this.#answered.get(id) ?? [];
  }

  look(): void {
    const { clock, log } = this.services;
    const now = clock.now();
    if (Math.abs(now - this.#lookedAt) < minuteMs) return;
    this.#lookedAt = now;
    void guardedAsync(log, 'PCs not looked for', () => this.#find());
  }

  async #find(): Promise<void> {
    const { pcs } = this.services;
    const isKnown = ({ deviceId, fingerprint }: DiscoveryHello) => pcs.store.get(deviceId)?.fingerprint === fingerprint;
    const known = await searchLan(pcs.self()?.id ?? '', isKnown, this.targets);
    this.#answered = new Map(known.map(({ deviceId, addresses }) => [deviceId, addresses]));
  }
}
