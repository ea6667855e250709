import type { Device } from '../../common/records/device.ts';
import type { DeviceScope } from '../../common/rpc.ts';
import type { Services } from '../services.ts';
import { DeviceTokens } from '../storage/devices/device-tokens.ts';

/** The owner's phones and browsers. So far it only checks their tokens; pairing and web push are not built yet. */
export class PwaService {
  readonly #tokens: DeviceTokens;

  constructor(private readonly services: Pick<Services, 'db' | 'clock' | 'pcs'>) {
    this.#tokens = new DeviceTokens(services.db, services.clock);
  }

  authenticate(token: string): DeviceScope | undefined {
    const device = this.#deviceOf(token);
    if (!device || isRevoked(device)) return undefined;
    this.services.pcs.store.seen(device.id, device.status, this.services.clock.now());
    return { kind: 'device', deviceId: device.id };
  }

  revoked(token: string): boolean {
    return this.#tokens.isRevoked(token) || isRevoked(this.#deviceOf(token));
  }

  #deviceOf(token: string): Device | undefined {
    const caller = this.#tokens.authenticate(token);
    return caller && this.services.pcs.store.get(caller.deviceId);
  }
}

function isRevoked(device: Device | undefined): boolean {
  return device?.status === 'revoked' || device?.revokedAt !== undefined;
}
