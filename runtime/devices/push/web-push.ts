import { errorText } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isUrgentNotice } from '../../../common/notice-kinds.ts';
import type { Notice, SentNotice } from '../../../common/notices.ts';
import type { Services } from '../../services.ts';
import { isCeo } from '../company/company-rights.ts';
import { readerAt } from '../web-app/device-reader.ts';
import { type PushOptions, postPush, pushFetch } from './post-push.ts';
import { pushPayload } from './push-payload.ts';
import { PushSubscriptions } from './push-subscriptions.ts';
import type { PushSubscription } from './subscription.ts';
import { type VapidPair, vapidAuthorization } from './vapid.ts';
import { loadVapidKey, openPair } from './vapid-key.ts';

/** A subscription made at this PC or at another, which then shares it with its key. */
export interface PushTarget {
  data: PushSubscription;
  /** The public key under which the browser subscribed. */
  key: string;
  deviceId?: string;
  /** Made at another PC, which tells of its failures itself. */
  isHeld?: true;
}

/** What other PCs shared. Their devices are named by number. */
export interface HeldTarget extends PushTarget {
  device?: number;
  /** The member whose device it is. */
  person?: string;
  /** When this PC heard of it. */
  since?: number;
}

export const heldTargetsNamespace = 'sync.push';
export const heldKeysNamespace = 'sync.vapid';

type Needs = Pick<
  Services,
  'db' | 'kv' | 'host' | 'clock' | 'log' | 'pcs' | 'numbers' | 'people' | 'outside' | 'devices'
>;

/** Reaches phones and browsers while the app is closed there. */
export class WebPush {
  readonly subscriptions: PushSubscriptions;
  #key?: Promise<VapidPair>;

  constructor(private readonly services: Needs) {
    this.subscriptions = new PushSubscriptions(services.db, services.clock);
  }

  /** This PC's. The first result holds, a failure too. */
  key(): Promise<VapidPair> {
    this.#key ??= loadVapidKey(this.services).catch((error: unknown) => {
      this.services.log.warn('web-push key unavailable', { error: errorText(error) });
      throw error;
    });
    return this.#key;
  }

  /** Those of a person that were made here, of this PC's unless told otherwise. */
  async ownTargets(personId = this.services.pcs.person()): Promise<PushTarget[]> {
    const ofPerson = this.#madeHere(personId);
    if (ofPerson.length === 0) return [];
    const { pub } = await this.key();
    return ofPerson.map((target) => ({ ...target, key: pub }));
  }

  /** Those that other PCs share. */
  heldTargets(): HeldTarget[] {
    const entries = this.services.kv.list<HeldTarget>(heldTargetsNamespace);
    return entries.flatMap(({ value, updatedAt }) =>
      value?.data?.endpoint ? { ...value, isHeld: true, since: updatedAt } : [],
    );
  }

  /** Of these, those of somebody who leads the company: this PC's person, unless told otherwise. */
  relayTargets(personId = this.services.pcs.person()): HeldTarget[] {
    const { numbers, pcs } = this.services;
    const own = numbers.self()?.user;
    return this.heldTargets().filter(({ device, person }) => {
      if (person) return false;
      const entry = device === undefined ? undefined : numbers.device(device);
      if (!entry) return device === undefined && personId === humanId;
      const user = numbers.user(entry.user);
      const who = entry.user === own ? pcs.person() : user?.ref;
      return entry.removedAt === undefined && isCeo(user) && who === personId;
    });
  }

  async notify(notice: Notice & Partial<SentNotice>, personId?: string): Promise<number> {
    return this.push(await this.ownTargets(personId), pushPayload(notice), { urgent: isUrgentNotice(notice.kind) });
  }

  async relay(notice: Notice & Partial<SentNotice>, personId?: string): Promise<number> {
    return this.push(this.#notReachedYet(this.relayTargets(personId), personId), pushPayload(notice), {
      urgent: isUrgentNotice(notice.kind),
    });
  }

  /** A phone that subscribed at several PCs is told once: by this PC's own push, or else by its latest subscription. */
  #notReachedYet(targets: HeldTarget[], personId = this.services.pcs.person()): HeldTarget[] {
    const { pcs } = this.services;
    const reached = new Set(this.#madeHere(personId).map(({ deviceId }) => deviceId && pcs.store.get(deviceId)?.n));
    return targets
      .toSorted((a, b) => (b.since ?? 0) - (a.since ?? 0))
      .filter(({ device }) => device === undefined || (!reached.has(device) && reached.add(device)));
  }

  #madeHere(personId: string): { data: PushSubscription; deviceId?: string }[] {
    return this.subscriptions
      .list()
      .filter(
        ({ deviceId }) => (deviceId ? readerAt(this.services, deviceId) : this.services.pcs.person()) === personId,
      );
  }

  /** Counts those that took it. A target whose key this PC cannot open is passed over. */
  async push(targets: readonly PushTarget[], payload: JsonObject, options: PushOptions = {}): Promise<number> {
    const bytes = Buffer.from(JSON.stringify(payload));
    const keys = await this.#open(new Set(targets.map(({ key }) => key)));
    const taken = await Promise.all(
      targets.map((target) => {
        const pair = keys.get(target.key);
        return pair ? this.#post(target, bytes, pair, options) : false;
      }),
    );
    return taken.filter(Boolean).length;
  }

  async #post(
    { data, isHeld }: PushTarget,
    payload: Uint8Array,
    pair: VapidPair,
    options: PushOptions,
  ): Promise<boolean> {
    const { clock, kv, log, outside } = this.services;
    const report = (what: string, why: object) =>
      isHeld ? log.debug(`held ${what}`, { ...why }) : log.warn(what, { ...why });
    try {
      const { projectPage: contact } = outside.addresses;
      const authorization = vapidAuthorization(data.endpoint, pair, { now: clock.now(), contact });
      const status = await postPush(pushFetch(outside), data, payload, { ...options, authorization });
      if (status >= 200 && status < 300) return true;
      if (status === 404 || status === 410) {
        this.subscriptions.drop(data.endpoint);
        kv.delete(heldTargetsNamespace, data.endpoint);
      } else report('push rejected', { status });
    } catch (error) {
      report('push failed', { error: errorText(error) });
    }
    return false;
  }

  async #open(wanted: ReadonlySet<string>): Promise<Map<string, VapidPair>> {
    const { kv } = this.services;
    const pairs = await Promise.all([
      wanted.size > 0 ? this.key().catch(() => undefined) : undefined,
      ...[...wanted].map((pub) => openPair(this.services, pub, kv.get<JsonObject>(heldKeysNamespace, pub)?.cipher)),
    ]);
    return new Map(pairs.flatMap((pair) => (pair ? [[pair.pub, pair] as const] : [])));
  }
}
