import { dropUndefined } from '../../../../common/columns.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { isBrowserPushService, readPushSubscription } from '../../../devices/push/subscription.ts';
import { ownPushKey } from '../../../devices/push/vapid-key.ts';
import { type HeldTarget, heldTargetsNamespace } from '../../../devices/push/web-push.ts';
import { readerAt } from '../../../devices/web-app/device-reader.ts';
import type { Services } from '../../../services.ts';
import type { Arrival, HowWritten, RecordKind, ReportChange } from '../sync-kind.ts';

const maxKeyLength = 200;
const maxPersonLength = 64;

type Needs = Pick<Services, 'kv' | 'clock' | 'bus' | 'db' | 'pcs' | 'numbers' | 'people' | 'devices' | 'pwa' | 'sync'>;

/** The phones and browsers that take pushes, wherever they subscribed. */
export class SubscriptionsKind implements RecordKind {
  readonly name = 'push';
  /** One whose device may no longer read here ends on the other PCs too. */
  readonly retracts = true;

  constructor(private readonly services: Needs) {}

  keys(): string[] {
    const own = this.#own().flatMap(({ data }) => (this.#sharedOwn(data.endpoint) ? data.endpoint : []));
    return [...own, ...this.services.kv.list(heldTargetsNamespace).map(({ key }) => key)];
  }

  read(key: string): JsonObject | undefined {
    if (this.#isOwn(key)) return this.#sharedOwn(key);
    const held = this.services.kv.get<HeldTarget>(heldTargetsNamespace, key);
    if (!held) return undefined;
    const { data, key: pushKey, device, person } = held;
    return dropUndefined({ data, key: pushKey, device, person });
  }

  has(key: string): boolean {
    return this.#isOwn(key) || this.services.kv.has(heldTargetsNamespace, key);
  }

  write(endpoint: string, { data: given, key, device, person }: JsonObject, _: Arrival): HowWritten {
    const { kv, clock, numbers } = this.services;
    if (this.#isOwn(endpoint)) return undefined;
    const data = readPushSubscription(given);
    const isWhole =
      data.endpoint === endpoint &&
      typeof key === 'string' &&
      key.length <= maxKeyLength &&
      key !== ownPushKey(kv)?.publicKey &&
      (device === undefined || Number.isSafeInteger(device));
    if (!isWhole) throw new Error('not a push subscription');
    const isMembers = typeof person === 'string' && person.length <= maxPersonLength;
    // What a member subscribes leads to the browser's own push service, and nowhere else.
    if (isMembers && !isBrowserPushService(endpoint)) throwBadRequest('Invalid push subscription.');
    const deviceId = device === undefined ? undefined : numbers.device(Number(device))?.ref;
    const held = { endpoint, data, key, device, deviceId, person: isMembers ? person : undefined };
    kv.set(heldTargetsNamespace, endpoint, dropUndefined(held), clock.now());
    return undefined;
  }

  drop(endpoint: string): void {
    this.services.kv.delete(heldTargetsNamespace, endpoint);
  }

  emit(): void {}

  listen(report: ReportChange): () => void {
    const { bus, sync } = this.services;
    const lookAgain = () => {
      const live = sync.records.units.inRange(this.name, { lo: '', hi: null }).map(({ key }) => key);
      for (const endpoint of new Set([...this.keys(), ...live])) report(this.name, endpoint);
    };
    const stops = [bus.on('pwa.updated', lookAgain), bus.on('device.upserted', lookAgain)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  #own(): ReturnType<Services['pwa']['push']['subscriptions']['list']> {
    return this.services.pwa.push.subscriptions.list();
  }

  #isOwn(endpoint: string): boolean {
    return this.services.db.get('SELECT 1 FROM push_subscriptions WHERE endpoint = ?', [endpoint]) !== undefined;
  }

  /** One made here, while its device may read the company. */
  #sharedOwn(endpoint: string): JsonObject | undefined {
    const { kv, pcs } = this.services;
    const found = this.#own().find(({ data }) => data.endpoint === endpoint);
    const key = ownPushKey(kv)?.publicKey;
    if (!found || !key) return undefined;
    const { data, deviceId } = found;
    if (!deviceId) return { data, key };
    const [reader, device] = [readerAt(this.services, deviceId), pcs.store.get(deviceId)?.n];
    if (!reader || device === undefined) return undefined;
    return dropUndefined({ data, key, device, person: reader === humanId ? undefined : reader });
  }
}
