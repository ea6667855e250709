import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { peerAddresses } from '../mesh/device-info.ts';
import { searchLan } from './lan-discovery.ts';

/**
 * PCs tell each other their new addresses over their link. A new router gives all of them new ones at once, so whoever cannot
 * be reached is looked for on the network. What answers there proves nothing yet: the link does.
 */
export class MovedPcs {
  #lookedAt = -Infinity;

  constructor(
    private readonly services: Pick<Services, 'pcs' | 'clock' | 'log'>,
    private readonly targets?: readonly string[],
  ) {}

  look(): void {
    const { clock, log } = this.services;
    const now = clock.now();
    if (Math.abs(now - this.#lookedAt) < minuteMs) return;
    this.#lookedAt = now;
    void guardedAsync(log, 'PCs not looked for', () => this.#find());
  }

  async #find(): Promise<void> {
    const { pcs } = this.services;
    for (const { deviceId, fingerprint, addresses } of await searchLan(pcs.self()?.id ?? '', this.targets)) {
      const device = pcs.store.get(deviceId);
      const isKnown = device?.fingerprint === fingerprint && device.status === 'offline';
      if (isKnown && addresses.some((address) => !device.addresses.includes(address)))
        pcs.store.patch(deviceId, { addresses: peerAddresses([...addresses, ...device.addresses]) });
    }
  }
}
