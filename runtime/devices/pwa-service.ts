import { newId } from '../../common/ids.ts';
import type { Device } from '../../common/records/device.ts';
import type { CallerScope } from '../../common/rpc.ts';
import type { Services } from '../services.ts';
import { DeviceTokens } from '../storage/devices/device-tokens.ts';
import { sha256Hex } from '../storage/devices/encodings.ts';

/** The owner's phones and browsers. Phones and web push are not built yet. */
export class PwaService {
  readonly #tokens: DeviceTokens;

  constructor(private readonly services: Pick<Services, 'db' | 'clock' | 'pcs'>) {
    this.#tokens = new DeviceTokens(services.db, services.clock);
  }

  /** On this computer, a browser that stays signed in is the person at it; from elsewhere its token counts for nothing. */
  authenticate(token: string, loopback: boolean): CallerScope | undefined {
    const caller = this.#tokens.authenticate(token);
    const device = caller && this.services.pcs.store.get(caller.deviceId);
    if (!device || isRevoked(device) || (caller.here && !loopback)) return undefined;
    this.services.pcs.store.seen(device.id, device.status, this.services.clock.now());
    if (caller.here) return { kind: 'owner', person: true, deviceId: device.id };
    return { kind: 'device', deviceId: device.id };
  }

  /** Gives the browser in which the person is signed in now a token of its own, which outlasts this runtime. */
  keepSignedIn(name: string, former?: string): string {
    const { pcs, clock, db } = this.services;
    // One that still signs in is kept: were it ended here, a lost answer would leave the browser with none.
    if (former && this.authenticate(former, true)) return former;
    const now = clock.now();
    const id = newId('dev', now);
    return db.tx(() => {
      pcs.store.upsert({
        ...{ id, name, kind: 'browser', role: 'client', fingerprint: sha256Hex(id), addresses: [], caps: {} },
        ...{ status: 'online', self: false, pairedAt: now, lastSeenAt: now },
      });
      pcs.emit(id);
      return this.#tokens.issueDevice(id, name, true);
    });
  }

  /** Signs a phone or browser out for good. */
  revoke(deviceId: string): void {
    const { pcs, clock, db } = this.services;
    db.tx(() => {
      this.#tokens.revokeDevice(deviceId);
      pcs.store.patch(deviceId, { status: 'revoked', revokedAt: clock.now() });
      pcs.emit(deviceId);
    });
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
