import { dropUndefined } from '../../../common/columns.ts';
import { compareVersions } from '../../../common/compare-versions.ts';
import { type LinkRole, linkRole } from '../../../common/devices/link-role.ts';
import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { errorText, OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import type { SentNotice } from '../../../common/notices.ts';
import type { AwayReason, Device, DeviceView } from '../../../common/records/device.ts';
import type { DeviceCaps } from '../../../common/records/device-caps.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { fewValues, manyValues } from '../../net/incoming/json-values.ts';
import type { Services } from '../../services.ts';
import { sendBye } from '../../storage/devices/goodbye.ts';
import { answerInWords, callInWords } from '../../sync/members/company-room.ts';
import { isUnclaimed } from '../company/ask-whose.ts';
import type { PeerMethod } from '../company/company-rights.ts';
import { KeepAlive } from '../keep-alive.ts';
import { knows } from '../known-since.ts';
import type { LinkSigner } from '../link/handshake.ts';
import { type LinkWire, markSilent } from '../link/link-wire.ts';
import { acceptLink } from '../link/open-link.ts';
import { type PeerHandler, PeerMethodRoles } from '../link/peer-method-roles.ts';
import { type PeerCallOptions, PeerRpc } from '../link/peer-rpc.ts';
import { type DeviceInfo, peerAddresses, toldCaps } from './device-info.ts';
import { viewOf } from './device-view.ts';
import { dialPc, refusedCode, unreachable } from './dial-pc.ts';
import { DialRetry } from './dial-retry.ts';
import { LinkSamples } from './link-samples.ts';
import { mayLink } from './may-link.ts';
import type { CompanyDoor, MeshHooks } from './mesh-hooks.ts';
import type { MeshMethodsNeeds } from './mesh-methods.ts';
import { registerMeshMethods } from './mesh-methods.ts';
import { callerOutdated, isTooOldFor, pcOutdated } from './outdated.ts';
import { type PcLink, PcLinks } from './pc-links.ts';
import { PresentClients } from './present-clients.ts';
import { ReceivedCalls } from './received-calls.ts';
import { ToldFloods } from './told-floods.ts';

const tellMs = 10 * secondMs;
const freshPairingMs = 60 * secondMs;
const touchedMs = 90 * secondMs;
/** The first wait after a touched link closed is as long as after this many failures. */
const touchedFloor = 2;
/** The longest that a timer can wait: a tool on another PC has no deadline. */
const noDeadlineMs = 2 ** 31 - 1;
const mostClients = 500;

/** Keeps one sealed link to each of the company's other PCs, and carries calls over it. */
export class DeviceMesh {
  readonly hooks: MeshHooks = {};
  readonly samples = new LinkSamples();
  readonly clients: PresentClients;
  readonly #methods = new PeerMethodRoles();
  readonly #links: PcLinks;
  readonly #received = new ReceivedCalls();
  readonly #floods: ToldFloods;
  readonly #dialing = new Map<string, Promise<PcLink>>();
  readonly #unreachable = new Set<string>();
  /** What each PC was when rights were last looked at; "none" where it may have no link. */
  readonly #roles = new Map<string, LinkRole | 'none'>();
  readonly #entitledPcs = new Map<string, { device?: Device; company?: CompanyDoor; writes: number }>();
  /** Those that came together are due together. */
  readonly #retry = new DialRetry((deviceId) => void nextRound().then(() => this.#connectQuietly(deviceId)));
  readonly #keepAlive: KeepAlive;
  #toldState = '';
  #closed = false;

  constructor(
    private readonly services: MeshMethodsNeeds & Pick<Services, 'identity' | 'db' | 'bus' | 'workStop'>,
    private readonly identity = services.identity,
  ) {
    this.#links = new PcLinks(services, (link, code, reason) => this.#linkClosed(link, code, reason));
    this.#keepAlive = new KeepAlive(services.clock, markSilent);
    this.#floods = new ToldFloods(services);
    this.clients = new PresentClients(services, (deviceId) => {
      this.emit(deviceId);
      for (const link of this.#links.all()) if (services.pcs.isOwnPc(link.deviceId)) this.#tellAddresses(link.deviceId);
    });
    registerMeshMethods(services, this);
  }

  register(method: PeerMethod, handler: PeerHandler, options?: { floor?: boolean }): void {
    this.#methods.register(method, handler, options);
  }

  /** Dials every PC that has no link, also when the network has changed. */
  start(): void {
    const { clock, pcs } = this.services;
    const now = clock.now();
    for (const { id, status } of this.#linkable()) {
      const link = this.#links.get(id);
      if (link) link.touchedAt = now;
      else {
        // The runtime before this one ended while they were linked.
        if (status === 'online') pcs.store.left(id);
        this.#retry.cancel(id);
        void this.#connectQuietly(id);
      }
    }
  }

  close(): void {
    const { db, pcs, clock } = this.services;
    this.#closed = true;
    this.#retry.clear();
    for (const { deviceId, isOutdated } of this.#links.all()) {
      // By its status, the next runtime knows whom this one was linked with.
      if (db.isOpen) pcs.store.seen(deviceId, isOutdated ? 'offline' : 'online', clock.now());
      this.#links.drop(deviceId);
    }
    this.#keepAlive.stop();
  }

  list(): DeviceView[] {
    return this.services.pcs.store.list().map((device) => this.#view(device));
  }

  isOnline(deviceId: string): boolean {
    if (this.services.pcs.isThisPc(deviceId) || this.hooks.phones?.isOnline(deviceId)) return true;
    return this.#links.get(deviceId)?.isOutdated === false;
  }

  linkedSince(deviceId: string): number | undefined {
    return this.#links.get(deviceId)?.at;
  }

  /** It runs an older version, and is linked only for its update. */
  isOutdated(deviceId: string): boolean {
    return this.#links.get(deviceId)?.isOutdated ?? false;
  }

  async call(deviceId: string, method: string, params: unknown, options: PeerCallOptions = {}): Promise<PeerAnswer> {
    const { signal } = options;
    const { pcs } = this.services;
    if (pcs.isThisPc(deviceId)) return this.#callHere(deviceId, method, params, signal);
    if (this.hooks.phones?.isOnline(deviceId)) return this.hooks.phones.call(deviceId, method, params, options);
    const link = await this.#connectUnless(deviceId, signal);
    if (link.isOutdated && !this.#methods.isFloor(method))
      throw pcOutdated(pcs.store.get(deviceId), pcs.nameOf(deviceId));
    const timeoutMs = method === 'tools.call' ? noDeadlineMs : options.timeoutMs;
    const ask = (said: unknown) => link.rpc.call(method, said, { ...options, timeoutMs });
    try {
      return await callInWords(pcs, deviceId, method, params, ask);
    } catch (error) {
      if (isTooOldFor(error) && !link.findsUsOutdated) {
        link.findsUsOutdated = true;
        this.emit(deviceId);
      }
      throw error;
    }
  }

  /** Dials the PC unless it is linked. */
  async connect(deviceId: string): Promise<void> {
    await this.#reach(deviceId);
  }

  /** The answering side of a link that another PC opened. Nothing when its other link stays. */
  async accept(wire: LinkWire, expected?: string): Promise<string | undefined> {
    const { store } = this.services.pcs;
    const { company } = this.hooks;
    const known = (key: Uint8Array) => {
      const fingerprint = sha256Hex(key);
      const device = store.byFingerprint(fingerprint);
      const isMeant = expected === undefined || expected === fingerprint;
      return isMeant && device?.publicKey === toBase64Url(key) && mayLink(device, company) ? device : undefined;
    };
    const channel = await acceptLink(wire, this.#signer(), {
      trust: (key, id, rows) => {
        const device = known(key);
        if (device) return { deviceId: device.id };
        if (expected !== undefined || rows.length === 0 || !company) return undefined;
        // What the rows say is written down only once the other side has proved that the key is its own.
        return { deviceId: id, admit: async () => (await company.admit(rows, key, id)) && known(key)?.id === id };
      },
      farewell: (key) => company?.removalsOf?.(toBase64Url(key)),
    });
    wire.trusted?.();
    const link = this.#attach(channel, channel.peer.id);
    return link.channel === channel ? channel.peer.id : undefined;
  }

  /** How this PC introduces itself while it is paired. */
  selfInfo(): Omit<DeviceInfo, 'kind'> & { role: 'home' } {
    const { id = '', name: own = '', addresses = [] } = this.services.pcs.self() ?? {};
    // A computer's own name may be longer than others take.
    const name = firstChars(own.trim(), maxDeviceName).trim();
    return { id, name, role: 'home', pub: toBase64Url(this.identity.publicKey), addresses: peerAddresses(addresses) };
  }

  /** Starts to link a PC whose row pairing has written. The one that joined dials at once, the other after a moment. */
  linked(deviceId: string, side: 'joiner' | 'inviter'): void {
    if (this.#closed || this.isOnline(deviceId)) return;
    this.#unreachable.delete(deviceId);
    this.#retry.cancel(deviceId);
    if (side === 'joiner') void this.#connectQuietly(deviceId);
    else {
      this.emit(deviceId);
      this.#retry.schedule(deviceId);
    }
  }

  updateSelf({ addresses, caps, name }: { addresses?: string[]; caps?: DeviceCaps; name?: string }): void {
    const { store } = this.services.pcs;
    const self = store.self();
    if (!self) return;
    const next = { addresses: addresses ?? self.addresses, caps: { ...self.caps, ...caps }, name: name ?? self.name };
    store.patch(self.id, next);
    this.emit(self.id);
    const state = JSON.stringify([next.addresses, next.caps]);
    if (state === this.#toldState) return;
    this.#toldState = state;
    for (const { deviceId } of this.#links.all()) this.#tellAddresses(deviceId);
  }

  rename(deviceId: string, name: string): void {
    const given = name.trim().slice(0, maxDeviceName);
    if (!given) throwBadRequest('Name is empty.');
    if (!this.services.pcs.store.patch(deviceId, { name: given })) throwNotFound('Device');
    this.emit(deviceId);
  }

  /** Ends the PC's rights and its link with them. */
  revoke(deviceId: string): void {
    const { pcs, clock } = this.services;
    if (pcs.isThisPc(deviceId)) throwBadRequest('This device cannot remove itself.');
    if (!pcs.store.patch(deviceId, { status: 'revoked', revokedAt: clock.now() })) throwNotFound('Device');
    this.#retry.cancel(deviceId);
    this.#dropBarred(deviceId, pcs.store.get(deviceId)?.publicKey);
    this.emit(deviceId);
  }

  /** Ends links and calls with the rights that they were based on, and dials PCs that may have a link again. */
  followRights(): void {
    for (const device of this.services.pcs.store.list({ kinds: ['pc'], includeRevoked: true })) {
      if (!mayLink(device, this.hooks.company)) {
        this.#bar(device);
        continue;
      }
      const [before, role] = [this.#roles.get(device.id), this.services.pcs.roleOf(device)];
      this.#roles.set(device.id, role);
      if (before === 'none') void this.#connectQuietly(device.id);
      else if (before && before !== role) this.#links.endCalls(device.id);
    }
  }

  /** Tells every linked PC that this one goes. */
  async bye(reason: AwayReason | 'left'): Promise<void> {
    const links = this.#links.all().map(({ rpc }) => rpc);
    await sendBye(links, reason);
  }

  /** Pushes a notice to the owner's phones and browsers that other PCs reach. */
  async relayNotice(notice: SentNotice): Promise<void> {
    await this.hooks.relayNotice?.(notice);
  }

  async wake(deviceId: string): Promise<void> {
    const { waker } = this.hooks;
    if (!waker) throw new OstrelError('unavailable', 'Waking PCs is not available on this PC.');
    await waker.wake(this.services.pcs.store.get(deviceId));
  }

  /** Asks how a device is, and notes how long that took. */
  async ping(deviceId: string, options?: PeerCallOptions): Promise<PeerAnswer> {
    const { clock } = this.services;
    const [wasOnline, start] = [this.isOnline(deviceId), clock.now()];
    const answer = await this.call(deviceId, 'ping', null, options);
    const end = clock.now();
    const theirs = asNumber(asObject(answer).at);
    const offsetMs = theirs === undefined ? undefined : theirs - (start + end) / 2;
    if (wasOnline) this.samples.add(deviceId, { ms: end - start, at: end, offsetMs });
    return answer;
  }

  emit(deviceId: string): void {
    const device = this.services.pcs.store.get(deviceId);
    if (device) this.services.db.afterCommit(() => this.services.bus.emit('device.upserted', this.#view(device)));
  }

  /** What another PC of the person tells of the phones and browsers that are open there. */
  takeClients(pcId: string, told: unknown): void {
    const link = this.#links.get(pcId);
    if (!link || !Array.isArray(told) || !this.services.pcs.isOwnPc(pcId)) return;
    const [before = new Set(), now] = [link.clients, new Set<unknown>(told.slice(0, mostClients))];
    link.clients = now;
    for (const id of new Set([...before, ...now])) if (before.has(id) !== now.has(id)) this.emit(String(id));
  }

  /** Whether they are still open there, nobody tells any more. */
  #emitClients({ clients = new Set() }: Pick<PcLink, 'clients'> = {}): void {
    for (const id of clients) this.emit(String(id));
  }

  #view(device: Device): DeviceView {
    const link = this.#links.get(device.id);
    return viewOf(device, {
      isOpenElsewhere: this.#links.all().some(({ clients }) => clients?.has(device.id)),
      link: link && (link.isOutdated ? 'outdated' : 'full'),
      findsUsOutdated: link?.findsUsOutdated,
      // A PC that was removed looks for nobody any more.
      isUnreachable: this.services.workStop.isRemoved || this.#unreachable.has(device.id),
      stats: this.samples.read(device.id, this.services.clock.now()),
      isUnclaimed: isUnclaimed(this.services.numbers, this.services.numbers.deviceByRef(device.id)),
      isOfCompany: this.services.pcs.isOnlyListed(device),
      isOfFirm: this.services.pcs.isFirms(device),
      owner: device.user === undefined ? undefined : this.services.numbers.user(device.user),
    });
  }

  #linkable(): Device[] {
    return this.services.pcs.store.list({ kinds: ['pc'] }).filter((device) => mayLink(device, this.hooks.company));
  }

  #signer(): LinkSigner {
    const { identity } = this;
    return {
      deviceId: identity.deviceId,
      publicKey: identity.publicKey,
      sign: (data) => identity.sign(data),
      app: this.services.pcs.self()?.caps.version,
      rows: this.hooks.company?.rows(),
    };
  }

  async #callHere(deviceId: string, method: string, params: unknown, signal?: AbortSignal): Promise<PeerAnswer> {
    const handler = this.#methods.own(method);
    if (!handler) throw new OstrelError('not_found', `Unknown device method ${method}.`);
    return (await handler(params, deviceId, signal ?? new AbortController().signal)) as PeerAnswer;
  }

  async #connectUnless(deviceId: string, signal?: AbortSignal): Promise<PcLink> {
    const stopped = () => new OstrelError('cancelled', 'Cancelled.', { details: { deviceId, reachable: false } });
    if (signal?.aborted) throw stopped();
    return new Promise((resolve, reject) => {
      const stop = () => reject(stopped());
      signal?.addEventListener('abort', stop, { once: true });
      this.#reach(deviceId)
        .then(resolve, reject)
        .finally(() => signal?.removeEventListener('abort', stop));
    });
  }

  /**
   * For a caller, who hears which of several PCs of one name was not there. That takes a look at all devices, and most dials
   * answer nobody.
   */
  async #reach(deviceId: string): Promise<PcLink> {
    try {
      return await this.#connect(deviceId);
    } catch (error) {
      const { pcs, clock } = this.services;
      const [device, name] = [pcs.store.get(deviceId), pcs.nameOf(deviceId)];
      if (!device || !name || !(error instanceof OstrelError) || error.code !== 'unavailable') throw error;
      throw unreachable({ ...device, name }, clock.now(), error.details?.refused === true);
    }
  }

  async #connectQuietly(deviceId: string): Promise<void> {
    await this.#connect(deviceId).catch(() => {});
  }

  #connect(deviceId: string): Promise<PcLink> {
    const link = this.#links.get(deviceId);
    if (link) return Promise.resolve(link);
    const dial = this.#dialing.get(deviceId) ?? this.#dial(deviceId).finally(() => this.#dialing.delete(deviceId));
    this.#dialing.set(deviceId, dial);
    return dial;
  }

  async #dial(deviceId: string): Promise<PcLink> {
    const { pcs, clock, log } = this.services;
    const device = pcs.store.get(deviceId);
    if (this.#closed || !mayLink(device, this.hooks.company)) throw notLinked(deviceId);
    if (!this.#unreachable.has(deviceId)) this.emit(deviceId);
    try {
      const channel = await dialPc({
        device,
        signer: this.#signer(),
        ownAddresses: peerAddresses(pcs.self()?.addresses),
        near: this.hooks.near?.(device),
        meeting: this.hooks.meeting,
        keepAlive: this.#keepAlive,
        log,
        now: clock.now(),
        isLinked: () => this.#links.get(deviceId) !== undefined,
        removed: (said, isProven) => {
          if (isProven || !knows(device, 'provenRemovals'))
            this.hooks.company?.heardRemovals?.(said, deviceId, isProven);
        },
      });
      const link = channel ? this.#attach(channel, this.identity.deviceId) : this.#links.get(deviceId);
      // The one that came up meanwhile has closed again.
      if (!link) throw unreachable(device, clock.now());
      if (link.channel === channel) log.info('peer dialed', { deviceId });
      return link;
    } catch (error) {
      if (error instanceof OstrelError && error.code === 'unavailable') this.#dialFailed(device, error);
      throw error;
    }
  }

  #dialFailed({ id, pairedAt = 0 }: Device, { details }: OstrelError): void {
    if (!this.#unreachable.has(id)) {
      this.#unreachable.add(id);
      this.emit(id);
    }
    if (details?.refused) this.#retry.refused(id, pairedAt, this.services.clock.now());
    else {
      if (this.#keepsLink(id)) this.#retry.schedule(id);
      this.hooks.missed?.();
    }
  }

  /**
   * Of two PCs one redials by itself, or both would; right after the pairing either may be the first to be ready. One that
   * listens nowhere cannot leave it to the other.
   */
  #keepsLink(deviceId: string): boolean {
    const { clock, pcs } = this.services;
    const device = pcs.store.get(deviceId);
    if (!mayLink(device, this.hooks.company)) return false;
    const isFresh = Math.abs(clock.now() - (device.pairedAt ?? 0)) < freshPairingMs;
    return isFresh || this.identity.deviceId < deviceId || pcs.self()?.addresses.length === 0;
  }

  #attach(channel: PcLink['channel'], dialler: string): PcLink {
    const { pcs, clock, log } = this.services;
    const { id: deviceId, version } = channel.peer;
    const device = pcs.store.get(deviceId);
    if (this.#closed || !mayLink(device, this.hooks.company)) {
      channel.close();
      throw notLinked(deviceId);
    }
    channel.maxValues = () => {
      const current = this.#entitled(deviceId);
      return current && linkRole(current) !== 'employee' ? manyValues : fewValues;
    };
    const received = this.#received.of(deviceId, device.personId);
    const flooded = () => this.#floods.tell(deviceId);
    const rpc = new PeerRpc(channel, (method) => this.#handlerFor(deviceId, method), { received, flooded });
    const link = this.#links.attach(channel, rpc, dialler);
    if (link.channel !== channel) return link;
    this.#unreachable.delete(deviceId);
    this.#retry.pause(deviceId);
    pcs.store.seen(deviceId, link.isOutdated ? 'offline' : 'online', clock.now());
    if (!link.isOutdated) pcs.store.patch(deviceId, { away: undefined });
    this.emit(deviceId);
    if (link.isOutdated) {
      const shown = version.app ?? device.caps.version ?? 'unknown';
      log.info('peer below the version floor: update-only link', { deviceId, version: shown });
    }
    void this.#askCaps(link);
    this.#tellAddresses(deviceId);
    return link;
  }

  /** The PC, while it may keep its link. It is looked up again after every write: a right may end while a link is up. */
  #entitled(deviceId: string): Device | undefined {
    const { db, pcs } = this.services;
    const { company } = this.hooks;
    const known = this.#entitledPcs.get(deviceId);
    if (known?.writes === db.writes && known.company === company) return known.device;
    const row = pcs.store.get(deviceId);
    const device = mayLink(row, company) ? row : undefined;
    this.#entitledPcs.set(deviceId, { device, company, writes: db.writes });
    return device;
  }

  #handlerFor(deviceId: string, method: string): PeerHandler | undefined {
    const device = this.#entitled(deviceId);
    if (!device) {
      const row = this.services.pcs.store.get(deviceId);
      if (row) this.#bar(row);
      throw notLinked(deviceId);
    }
    const onlyFloor = this.isOutdated(deviceId) ? callerOutdated(this.services.pcs.self()) : undefined;
    const handler = this.#methods.resolve(method, this.services.pcs.roleOf(device), onlyFloor);
    return handler && answerInWords(this.services.pcs, deviceId, method, handler);
  }

  /** If the PC was removed, it hears of that with the last that is said on the link. */
  #dropBarred(deviceId: string, publicKey = ''): void {
    const link = this.#links.get(deviceId);
    const removed = link && this.hooks.company?.removalsOf?.(publicKey)?.();
    if (removed) void link.rpc.call('company.state', { removed }).catch(() => {});
    this.#links.drop(deviceId);
    this.#emitClients(link);
  }

  #bar({ id, self, status, revokedAt, publicKey }: Device): void {
    const until = this.#links.get(id) && this.services.clock.now();
    this.#dropBarred(id, publicKey);
    if (self || revokedAt !== undefined || status === 'pairing' || this.#roles.get(id) === 'none') return;
    this.#roles.set(id, 'none');
    this.#unreachable.add(id);
    this.#retry.cancel(id);
    if (status === 'online') this.services.pcs.store.left(id, until);
    this.emit(id);
  }

  #linkClosed(link: PcLink, code: number, reason: unknown): void {
    if (this.#closed) return;
    const { deviceId, touchedAt } = link;
    const { pcs, clock, log } = this.services;
    const now = clock.now();
    this.#unreachable.add(deviceId);
    pcs.store.seen(deviceId, 'offline', now);
    this.emit(deviceId);
    this.#emitClients(link);
    log.info('peer link closed', { deviceId, code, reason, retries: this.#retry.attempts(deviceId) });
    // It did not know this PC, and found nobody to vouch for it.
    if (code === refusedCode) this.#retry.refused(deviceId, pcs.store.get(deviceId)?.pairedAt ?? 0, now);
    else if (this.#keepsLink(deviceId)) this.#retry.schedule(deviceId);
    else if (touchedAt !== undefined && Math.abs(now - touchedAt) < touchedMs)
      this.#retry.schedule(deviceId, touchedFloor);
  }

  async #askCaps({ deviceId, rpc, channel, isOutdated }: PcLink): Promise<void> {
    const { pcs, log } = this.services;
    const caps = toldCaps(await rpc.call('device.caps', null, { timeoutMs: tellMs }).catch(() => undefined));
    if (!caps) return;
    if (isOutdated && compareVersions(caps.version ?? '', pcs.self()?.caps.version ?? '') >= 0) {
      // A hello's level is unsigned. Somebody on the way lowered it, and the link is dialled again.
      log.warn('a PC was made out to be older than it is', { deviceId });
      channel.close();
      return;
    }
    if (this.#links.get(deviceId)) this.#retry.cancel(deviceId);
    pcs.store.patch(deviceId, { caps });
    this.emit(deviceId);
  }

  #tellAddresses(deviceId: string): void {
    const { addresses = [], caps = {} } = this.services.pcs.self() ?? {};
    const clients = this.services.pcs.isOwnPc(deviceId) ? this.clients.ids().slice(0, mostClients) : undefined;
    const told = dropUndefined({ addresses: peerAddresses(addresses), caps, clients });
    const failed = (error: unknown) =>
      this.services.log.debug('addresses not told', { deviceId, error: errorText(error) });
    this.#links.get(deviceId)?.rpc.call('device.addresses', told, { timeoutMs: tellMs }).catch(failed);
  }
}

function notLinked(deviceId: string): OstrelError {
  return new OstrelError('not_found', 'This device is not linked.', { details: { deviceId, reachable: false } });
}
