import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import type { Device } from '../../../common/records/device.ts';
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
  /** How many searches in a row have found nobody at a new address. */
  #inVain = 0;
  #answered = new Map<string, string[]>();

  constructor(
    private readonly services: Pick<Services, 'pcs' | 'clock' | 'log' | 'devices'>,
    private readonly targets?: readonly string[],
  ) {}

  /** Where somebody has answered as that PC. */
  addresses({ id }: Pick<Device, 'id'>): string[] {
    return this.#answered.get(id) ?? [];
  }

  /** This PC has started, woken or got a new address: whoever is away may be near now. */
  begin(): void {
    this.#lookedAt = -Infinity;
    this.#inVain = 0;
  }

  /** Many PCs may be away for weeks, and each is dialled again and again. A search wakes every device on the network. */
  async look(): Promise<void> {
    const { clock, log } = this.services;
    const now = clock.now();
    if (Math.abs(now - this.#lookedAt) < backoffDelay(this.#inVain, backoffTable.search)) return;
    this.#lookedAt = now;
    await guardedAsync(log, 'PCs not looked for', () => this.#find());
  }

  async #find(): Promise<void> {
    const { pcs, devices } = this.services;
    const isKnown = ({ deviceId, fingerprint }: DiscoveryHello) => pcs.store.get(deviceId)?.fingerprint === fingerprint;
    const known = await searchLan(pcs.self()?.id ?? '', isKnown, this.targets);
    const before = this.#answered;
    this.#answered = new Map(known.map(({ deviceId, addresses }) => [deviceId, addresses]));
    const moved = known.filter(({ deviceId, addresses }) =>
      addresses.some((address) => !before.get(deviceId)?.includes(address)),
    );
    this.#inVain = moved.length > 0 ? 0 : this.#inVain + 1;
    // The next dial may be half a minute away, or the other PC's to make, which looks for this one where it was.
    for (const { deviceId } of moved) void devices.connect(deviceId).catch(() => {});
  }
}
