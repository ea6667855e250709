import type { KeyObject } from 'node:crypto';
import type { HostAdapter } from '../../common/desktop/host-adapter.ts';
import { newId } from '../../common/ids.ts';
import { asObject, isPlainObject, type JsonObject } from '../../common/json.ts';
import type { Device } from '../../common/records/device.ts';
import type { Clock } from '../../common/time/clock.ts';
import { sha256Hex, toBase64Url } from '../../machine/encodings.ts';
import type { Log } from '../../machine/log/log.ts';
import type { Database } from '../storage/database.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';
import { signData } from '../storage/devices/keys.ts';
import { KvStore } from '../storage/kv-store.ts';
import { computerName } from './computer-name.ts';
import { IdentityKeyUnavailable } from './identity-key-unavailable.ts';
import { keyWasLost } from './lost-key.ts';
import { type DeviceKey, newSealedKey, openSealedKey } from './sealed-key.ts';

const namespace = 'device';
const identityKey = 'identity';
/** Where the data file keeps the sealed key of its PC. */
export const deviceIdentityPlace = [namespace, identityKey] as const;
const replacedKey = 'identity-before-recovery';
/** And where the records that a new key replaced. */
export const replacedIdentitiesPlace = [namespace, replacedKey] as const;

interface LoadOptions {
  db: Database;
  host: HostAdapter;
  clock: Clock;
  log?: Log;
}

/** Who this PC is to other devices: an id and an Ed25519 key, made once per data folder. */
export class DeviceIdentity {
  readonly deviceId: string;
  readonly publicKey: Uint8Array;
  readonly fingerprint: string;
  readonly #privateKey: KeyObject;
  readonly #pagesKey: KeyObject;

  private constructor({ deviceId, publicKey, privateKey, pagesKey }: DeviceKey) {
    this.deviceId = deviceId;
    this.publicKey = publicKey;
    this.fingerprint = sha256Hex(publicKey);
    this.#privateKey = privateKey;
    this.#pagesKey = pagesKey;
  }

  /** Also writes this PC's device row, and with that gives a new PC its number. */
  static async load({ db, host, clock, log }: LoadOptions): Promise<DeviceIdentity> {
    const kv = new KvStore(db);
    const devices = new DeviceStore(db, clock);
    const found = kv.get(namespace, identityKey);
    const stored = isPlainObject(found) ? found : undefined;
    const opened = stored && (await openSealedKey(host, stored));
    const key = opened ?? (await newSealedKey(host, idForNewKey(devices, stored, clock), stored !== undefined));
    const replaced = opened ? undefined : stored;
    const identity = new DeviceIdentity(key);

    const now = clock.now();
    db.tx(() => {
      if (replaced) {
        kv.set(namespace, replacedKey, [kv.get(namespace, replacedKey) ?? [], replaced].flat(), now);
        kv.set(...keyWasLost, { known: false }, now);
      }
      if (!opened || !stored?.keyHost) kv.set(namespace, identityKey, key.record, now);
      devices.upsert(ownRow(identity, devices.get(identity.deviceId), now));
    });
    if (replaced) log?.warn('unpaired device identity key replaced; device ID kept');
    return identity;
  }

  sign(data: Uint8Array): Uint8Array {
    return signData(this.#privateKey, data);
  }

  signForPages(data: Uint8Array): Uint8Array {
    return signData(this.#pagesKey, data);
  }
}

/** From the next start on this PC is that device. Its pages know it by the key that it had. */
export function keepNextIdentity(kv: KvStore, { record }: DeviceKey, now: number): void {
  const { pagesCipher, privateCipher } = asObject(kv.get(namespace, identityKey));
  kv.set(namespace, identityKey, { ...record, pagesCipher: pagesCipher ?? privateCipher }, now);
}

/** A PC that other devices know by its key never gets a new one by itself. */
function idForNewKey(devices: DeviceStore, stored: JsonObject | undefined, clock: Clock): string {
  const self = devices.self();
  const knownToOthers = (stored || self) && devices.list({ includeRevoked: true }).some((device) => !device.self);
  if (knownToOthers) throw new IdentityKeyUnavailable({ isLost: true });
  return typeof stored?.deviceId === 'string' ? stored.deviceId : (self?.id ?? newId('dev', clock.now()));
}

function ownRow(identity: DeviceIdentity, stored: Device | undefined, now: number): Device {
  return {
    id: identity.deviceId,
    name: stored?.name ?? computerName(),
    kind: 'pc',
    role: 'home',
    fingerprint: identity.fingerprint,
    publicKey: toBase64Url(identity.publicKey),
    addresses: stored?.addresses ?? [],
    caps: { os: process.platform, ...stored?.caps },
    status: 'online',
    self: true,
    pairedAt: stored?.pairedAt,
    lastSeenAt: now,
  };
}
