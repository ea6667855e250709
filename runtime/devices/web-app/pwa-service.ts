import { createHmac, randomBytes } from 'node:crypto';
import { dropUndefined } from '../../../common/columns.ts';
import { isPaired } from '../../../common/devices/device-status.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { Device } from '../../../common/records/device.ts';
import type { OlderPhone } from '../../../common/records/pairing.ts';
import type { PushConfig, WebAppDevice, WebAppState } from '../../../common/records/web-app.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { BindMode } from '../../../common/settings/choices.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { tokensEqual } from '../../net/incoming/bearer-token.ts';
import type { Services } from '../../services.ts';
import { DeviceTokens } from '../../storage/devices/device-tokens.ts';
import { type AccessProof, liveKeyOf, ProvenKey } from '../../storage/devices/token-rows.ts';
import { passOnVouching } from '../company/vouchers.ts';
import type { DeviceInfo } from '../mesh/device-info.ts';
import { isBrowserPushService, readPushSubscription } from '../push/subscription.ts';
import { PushKeyUnavailableError } from '../push/vapid-key.ts';
import { WebPush } from '../push/web-push.ts';
import { readerAt } from './device-reader.ts';
import { WebAppUrls } from './web-app-urls.ts';

/** What phones and browsers called themselves when they were paired here, by device id. */
const ownNames = 'device.own-names';

const maxSubscriptionsOfMember = 3;

/** A browser asks anew once its address leads nowhere, which its page says after a minute. */
const recentMs = { phone: 5 * minuteMs, browser: minuteMs };

/** For that long a browser gets the same ticket, so that it finds the pictures that it has kept. */
const sameForMs = 12 * hourMs;

/** A phone that was accepted, and how it stands to this PC. */
export interface AcceptedPhone extends Pick<Device, 'personId' | 'joinedAs'> {
  info: DeviceInfo;
  user: number;
  /** The older rows of the same phone, which end. */
  replaces?: readonly string[];
}

type Needs = Pick<
  Services,
  'db' | 'kv' | 'clock' | 'log' | 'bus' | 'host' | 'outside' | 'settings' | 'pcs' | 'numbers' | 'people' | 'devices'
>;

/** The phones and browsers that reach the company through its pages. */
export class PwaService {
  readonly push: WebPush;
  readonly #tickets: FileTickets;
  readonly #urls: WebAppUrls;
  readonly #tokens: DeviceTokens;
  /** Of browsers on this computer that have opened the address of this start. */
  readonly #keysSinceStart = new Set<string>();

  constructor(
    private readonly services: Needs,
    /** Of the pages' server. */
    port: () => number,
  ) {
    const { db, clock, outside, settings } = services;
    this.push = new WebPush(services);
    this.#tokens = new DeviceTokens(db, clock);
    this.#tickets = new FileTickets(clock);
    this.#urls = new WebAppUrls({ clock, env: outside.env, port, bind: () => settings.get().pwa.bind });
  }

  urls(): Promise<string[]> {
    return this.#urls.fresh();
  }

  /** Where browsers allow the microphone, when there is such an address. */
  get secureUrl(): string | undefined {
    return this.#urls.secure;
  }

  async state(): Promise<WebAppState> {
    const [urls, key] = await Promise.all([this.urls(), this.#pushKey()]);
    const notified = new Set([...this.push.subscriptions.list(), ...this.push.heldTargets()].map((at) => at.deviceId));
    const devices = this.services.pcs.store
      .list({ kinds: ['phone', 'browser'], whose: 'everybody' })
      .filter(({ id }) => readerAt(this.services, id) === humanId)
      .map(({ id, name, pairedAt = 0, lastSeenAt }) =>
        dropUndefined<WebAppDevice>({
          id,
          name: name || 'Phone',
          createdAt: pairedAt,
          lastSeenAt,
          notifications: notified.has(id),
        }),
      )
      .sort((one, other) => one.createdAt - other.createdAt);
    return dropUndefined({
      enabled: true as const,
      urls,
      secure: urls[0]?.startsWith('https:') === true,
      devices,
      pushReady: key.pushReady,
      vapidPublicKey: key.vapidPublicKey,
    });
  }

  /** For work that is not the caller's own: a failure is only logged. */
  emit(): Promise<void> {
    const { log, bus } = this.services;
    return guardedAsync(log, 'web app state not sent', async () => bus.emit('pwa.updated', await this.state()));
  }

  /** Without a `bind`, one that hides the pages from every other device gives way. */
  async enable(enabled: boolean, bind: BindMode | undefined): Promise<WebAppState> {
    const { settings, bus } = this.services;
    const { bind: before } = settings.get().pwa;
    const isHidden = async () => (await this.urls()).every((url) => url.startsWith('http://localhost:'));
    const opens = enabled && !bind && before === 'localhost' && (await isHidden());
    settings.update({ pwa: { enabled: true, bind: bind ?? (opens ? 'lan' : before) } });
    const state = await this.state();
    bus.emit('pwa.updated', state);
    return state;
  }

  /** On this computer, a browser that stays signed in is the person at it; from elsewhere its token counts for nothing. */
  authenticate(shown: AccessProof, loopback: boolean): CallerScope | undefined {
    const caller = this.#tokens.authenticate(shown);
    const device = caller && this.services.pcs.store.get(caller.deviceId);
    if (!device || isRevoked(device) || (caller.here && !loopback)) return undefined;
    this.services.pcs.store.seen(device.id, device.status, this.services.clock.now());
    const sinceStart = shown instanceof ProvenKey && this.#keysSinceStart.has(shown.text);
    if (caller.here) return { kind: 'owner', person: true, deviceId: device.id, ...(sinceStart && { sinceStart }) };
    return { kind: 'device', deviceId: device.id };
  }

  /**
   * Lets the browser that calls in by its key from then on, in the place of the token that it had. On this computer it
   * becomes a device with that, and stays signed in when the runtime has restarted. `former` is the key that it had
   * there until now, which ends: somebody else may have it too. False for a program.
   */
  addKey(key: ProvenKey, scope: CallerScope, browserName: string, former?: string): boolean {
    const { people, pcs } = this.services;
    const nameOf = (id: string) => pcs.store.get(id)?.name ?? browserName;
    if (scope.kind === 'person')
      people.tokens.addKey(key, scope.personId, { id: scope.deviceId, name: nameOf(scope.deviceId) });
    else if (scope.kind === 'device') this.#tokens.addKey(key, scope.deviceId, nameOf(scope.deviceId));
    else if (scope.kind === 'owner' && scope.person && !scope.main) {
      const id = scope.deviceId ?? this.#tokens.endKeyHere(former) ?? this.#addBrowserHere(browserName);
      this.#tokens.addKey(key, id, nameOf(id), true);
      if (isStartsToken(scope)) this.#keysSinceStart.add(key.text);
    } else return false;
    return true;
  }

  #addBrowserHere(browserName: string): string {
    const { pcs, clock } = this.services;
    // The company's other PCs list it too.
    const name = firstChars(`${browserName} on ${pcs.nameOf() ?? 'this PC'}`, maxDeviceName);
    const now = clock.now();
    const id = newId('dev', now);
    pcs.store.upsert({
      id,
      name,
      kind: 'browser',
      role: 'client',
      fingerprint: sha256Hex(id),
      addresses: [],
      caps: {},
      status: 'offline',
      self: false,
      pairedAt: now,
      lastSeenAt: now,
    });
    pcs.emit(id);
    return id;
  }

  /** Takes a phone or browser in, or in again. Gives its device id. */
  pairPhone({
    info: { id, name, ownName = name, pub, kind },
    user,
    replaces = [],
    personId,
    joinedAs,
  }: AcceptedPhone): string {
    const { pcs, clock, db, numbers, kv } = this.services;
    const fingerprint = sha256Hex(fromBase64Url(pub));
    const sameKey = pcs.store.byFingerprint(fingerprint);
    const isBrowser = kind === 'browser';
    const older = replaces
      .flatMap((old) => pcs.store.get(old) ?? [])
      .filter((phone) => {
        const isTheirs = phone.kind === (isBrowser ? 'browser' : 'phone') && phone.user === user;
        return isTheirs && !isRevoked(phone) && phone.status !== 'online';
      });
    const former = new Set([...(sameKey ? [sameKey] : []), ...older].map((phone) => phone.id));
    former.delete(id);
    const now = clock.now();
    db.tx(() => {
      for (const old of former) this.#end(old);
      pcs.store.upsert({
        id,
        name: name.slice(0, maxDeviceName) || 'Phone',
        role: 'client',
        fingerprint,
        kind: isBrowser ? 'browser' : 'phone',
        publicKey: pub,
        addresses: [],
        caps: {},
        self: false,
        pairedAt: now,
        lastSeenAt: now,
        status: 'offline',
        user,
        personId,
        joinedAs,
      });
      kv.set(ownNames, id, ownName, now);
      for (const old of former) passOnVouching(numbers, old, numbers.deviceByRef(id)?.n);
      for (const changed of [...former, id]) pcs.emit(changed);
    });
    void this.emit();
    return id;
  }

  /** What a browser that was accepted proves itself with, as the owner here or as another person of the company. */
  tokenFor(browser: { id: string; name: string }, personId?: string): string {
    if (personId) return this.services.people.tokens.issueFor(personId, browser);
    return this.#tokens.issueDevice(browser.id, browser.name);
  }

  /** With which the caller's browser reads stored files by plain addresses, if it has a key. */
  fileTicket(scope: CallerScope): string | undefined {
    const deviceId = deviceOf(scope);
    const key = deviceId && liveKeyOf(this.services.db, deviceId, this.services.clock.now());
    return key ? this.#tickets.issue(key) : undefined;
  }

  /** The browser that got the ticket, for as long as that counts. */
  holderOf(ticket: string): ProvenKey | undefined {
    return this.#tickets.holder(ticket);
  }

  /** Those that a phone or browser which calls itself so may take the place of. */
  twinsOf(ownName: string, kind: 'phone' | 'browser' = 'phone'): OlderPhone[] {
    return phoneTwins(this.services, ownName, kind);
  }

  /** Signs a phone or browser out for good. `beforeTold` runs when that is done and nobody has heard of it yet. */
  async revoke(deviceId: string, beforeTold?: () => void): Promise<void> {
    this.services.db.tx(() => this.#end(deviceId));
    try {
      beforeTold?.();
    } finally {
      this.services.pcs.emit(deviceId);
      await this.emit();
    }
  }

  revoked(shown: AccessProof): boolean {
    return this.#tokens.isRevoked(shown) || isRevoked(this.#deviceOf(shown));
  }

  async pushConfig(scope: CallerScope, endpoint?: string): Promise<PushConfig> {
    const { subscriptions } = this.push;
    const isHeld = () =>
      this.push.heldTargets().some(({ data, deviceId }) => data.endpoint === endpoint && deviceId === deviceOf(scope));
    const subscribed = placesOf(scope).some((deviceId) => subscriptions.has(deviceId, endpoint)) || isHeld();
    return { ...(await this.#pushKey()), subscribed };
  }

  /** A member's phone is reached through the browser's own push service alone: the owner's PC asks no other for them. */
  subscribe(scope: CallerScope, given: unknown): void {
    const subscription = readPushSubscription(given);
    const isMembers = scope.kind === 'person';
    if (isMembers && !isBrowserPushService(subscription.endpoint))
      throwBadRequest("Notifications need the browser's own push service.");
    this.push.subscriptions.save(subscription, deviceOf(scope), isMembers ? maxSubscriptionsOfMember : undefined);
    void this.emit();
  }

  unsubscribe(scope: CallerScope, endpoint?: string): number {
    const counts = placesOf(scope).map((deviceId) => this.push.subscriptions.remove(deviceId, endpoint));
    const removed = counts.reduce((sum, count) => sum + count, 0);
    if (removed > 0) void this.emit();
    return removed;
  }

  #end(deviceId: string): void {
    const { pcs, clock } = this.services;
    this.#tokens.revokeDevice(deviceId);
    this.push.subscriptions.remove(deviceId);
    pcs.store.patch(deviceId, { status: 'revoked', revokedAt: clock.now() });
  }

  async #pushKey(): Promise<Omit<PushConfig, 'subscribed'>> {
    try {
      return { pushReady: true, vapidPublicKey: (await this.push.key()).pub };
    } catch (error) {
      const reason =
        error instanceof PushKeyUnavailableError ? errorText(error) : 'The PC could not prepare notifications.';
      return { pushReady: false, reason };
    }
  }

  #deviceOf(shown: AccessProof): Device | undefined {
    const caller = this.#tokens.authenticate(shown);
    return caller && this.services.pcs.store.get(caller.deviceId);
  }
}

/** Phones or browsers that call themselves so and were not here for a while: the same one may be pairing anew, with another key. */
function phoneTwins(
  { pcs, clock, kv }: Pick<Services, 'pcs' | 'clock' | 'kv'>,
  ownName: string,
  kind: 'phone' | 'browser',
): OlderPhone[] {
  const since = clock.now() - recentMs[kind];
  return (
    pcs.store
      .list({ kinds: [kind], whose: 'everybody' })
      // A browser without a key signed in on a PC itself.
      .filter(({ publicKey }) => kind === 'phone' || publicKey)
      .filter(({ id, name }) => (kv.get<string>(ownNames, id) ?? name) === ownName)
      .filter(isPaired)
      .filter(({ lastSeenAt, pairedAt = 0 }) => (lastSeenAt ?? pairedAt) < since)
      .map(({ id, name, lastSeenAt }) => dropUndefined({ id, name, lastSeenAt, personId: pcs.colleagueOf(id) }))
  );
}

/** Only the token of the printed address signs in the person without a device. */
export function isStartsToken(scope: CallerScope): boolean {
  return scope.kind === 'owner' && scope.person === true && scope.deviceId === undefined;
}

function isRevoked(device: Device | undefined): boolean {
  return device?.status === 'revoked' || device?.revokedAt !== undefined;
}

function deviceOf(scope: CallerScope): string | undefined {
  return 'deviceId' in scope ? scope.deviceId : undefined;
}

/** A browser on this computer may have subscribed before it was to stay signed in. */
function placesOf(scope: CallerScope): (string | undefined)[] {
  const deviceId = deviceOf(scope);
  return scope.kind === 'owner' && deviceId ? [deviceId, undefined] : [deviceId];
}

/**
 * A picture or a player can send nothing but an address, which ends up in lists and logs. So it holds a ticket in the
 * place of what signs the browser in: it reads files alone, for a day at most, and only from the runtime that issued it.
 */
class FileTickets {
  readonly #secret = randomBytes(32);

  constructor(private readonly clock: Clock) {}

  issue(key: ProvenKey): string {
    return this.#ticket(key.text, Math.floor(this.clock.now() / sameForMs) + 2);
  }

  holder(ticket: string): ProvenKey | undefined {
    const [key = '', period = ''] = ticket.split('.');
    const isLive = Number(period) * sameForMs > this.clock.now();
    return isLive && tokensEqual(ticket, this.#ticket(key, Number(period))) ? new ProvenKey(key) : undefined;
  }

  #ticket(key: string, period: number): string {
    const said = `${key}.${period}`;
    return `${said}.${toBase64Url(createHmac('sha256', this.#secret).update(said).digest())}`;
  }
}
