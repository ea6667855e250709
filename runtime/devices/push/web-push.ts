import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isUrgentNotice } from '../../../common/notice-kinds.ts';
import type { Notice, SentNotice } from '../../../common/notices.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url } from '../../../machine/encodings.ts';
import { publicFetchOnce } from '../../net/outgoing/public-fetch.ts';
import { type ModelFetch, streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { nowhere } from '../../outside/addresses.ts';
import type { Outside } from '../../outside/outside.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { isCeo } from '../company/company-rights.ts';
import { readerAt } from '../web-app/device-reader.ts';
import { encryptPush } from './encrypt-push.ts';
import { pushPayload } from './push-payload.ts';
import type { PushSubscription } from './subscription.ts';
import { type VapidPair, vapidAuthorization } from './vapid.ts';
import { loadVapidKey, openPair } from './vapid-key.ts';

const daySeconds = 86_400;
const timeoutMs = 30 * secondMs;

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

  /** Of these, the person's: of whoever sits at this PC, unless told otherwise. */
  relayTargets(personId = this.services.pcs.person()): HeldTarget[] {
    const { numbers, pcs } = this.services;
    const own = numbers.self()?.user;
    return this.heldTargets().filter(({ device, person }) => {
      const entry = device === undefined ? undefined : numbers.device(device);
      if (person) return person === personId && entry !== undefined && entry.removedAt === undefined;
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

interface PushOptions {
  urgent?: boolean;
  /** How many seconds the push service keeps it for a browser that is away. */
  ttl?: number;
}

/** An endpoint is what a browser said, so it leads to public servers only. Under test one server stands in for all. */
function pushFetch({ env, addresses }: Outside): ModelFetch {
  if (!env.OSTREL_TEST_DATA) return publicFetchOnce;
  const standIn = addresses.pushServices ?? nowhere;
  return (url, init) => streamFetch(new URL(new URL(url).pathname, standIn).href, init);
}

/** Gives the status. What else the push service answers is not read. */
async function postPush(
  fetch: ModelFetch,
  { endpoint, keys }: PushSubscription,
  payload: Uint8Array,
  { authorization, urgent = false, ttl = daySeconds }: PushOptions & { authorization: string },
): Promise<number> {
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: {
      'Content-Encoding': 'aes128gcm',
      'Content-Type': 'application/octet-stream',
      TTL: String(ttl),
      Urgency: urgent ? 'high' : 'normal',
      Authorization: authorization,
    },
    body: encryptPush(payload, { p256dh: fromBase64Url(keys.p256dh), auth: fromBase64Url(keys.auth) }),
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
  });
  await response.body?.cancel();
  return response.status;
}

/** The browsers that take pushes from this PC. Those of no device are the owner's on this computer. */
class PushSubscriptions {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  list(): { data: PushSubscription; deviceId?: string }[] {
    return this.db.all('SELECT device_id, data FROM push_subscriptions').flatMap((row) => {
      const data = jsonObject<PushSubscription>(row.data);
      return data ? { data, ...(typeof row.device_id === 'string' && { deviceId: row.device_id }) } : [];
    });
  }

  /** With `keep`, the device's older ones beyond that many go. */
  save(data: PushSubscription, deviceId: string | undefined, keep?: number): void {
    const now = this.clock.now();
    const params = {
      id: newId('tok', now),
      deviceId: orNull(deviceId),
      endpoint: data.endpoint,
      data: toJson(data),
      now,
    };
    this.db.tx(() => {
      this.db.run(
        `INSERT INTO push_subscriptions (id, device_id, endpoint, data, created_at)
         VALUES (:id, :deviceId, :endpoint, :data, :now)
         ON CONFLICT (endpoint) DO UPDATE SET device_id = :deviceId, data = :data`,
        params,
      );
      if (keep === undefined) return;
      this.db.run('UPDATE push_subscriptions SET created_at = ? WHERE endpoint = ?', [now, data.endpoint]);
      this.db.run(
        `DELETE FROM push_subscriptions WHERE device_id = :deviceId AND rowid NOT IN (
           SELECT rowid FROM push_subscriptions WHERE device_id = :deviceId
           ORDER BY created_at DESC, rowid DESC LIMIT :keep)`,
        { deviceId: params.deviceId, keep },
      );
    });
  }

  /** Without an endpoint, whether the device has any. */
  has(deviceId: string | undefined, endpoint?: string): boolean {
    const sql = `SELECT 1 FROM push_subscriptions
      WHERE device_id IS :deviceId AND (endpoint = :endpoint OR (:endpoint IS NULL AND device_id IS NOT NULL))`;
    return this.db.get(sql, { deviceId: orNull(deviceId), endpoint: orNull(endpoint) }) !== undefined;
  }

  /** Without an endpoint, all of the device; those of no device only by theirs. Counts them. */
  remove(deviceId: string | undefined, endpoint?: string): number {
    const sql = `DELETE FROM push_subscriptions
      WHERE device_id IS :deviceId AND (endpoint = :endpoint OR (:endpoint IS NULL AND device_id IS NOT NULL))`;
    return this.db.run(sql, { deviceId: orNull(deviceId), endpoint: orNull(endpoint) }).changes;
  }

  /** The push service knows it no more. */
  drop(endpoint: string): void {
    this.db.run('DELETE FROM push_subscriptions WHERE endpoint = ?', [endpoint]);
  }
}
