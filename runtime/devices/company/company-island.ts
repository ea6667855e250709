import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { isOwnDevice } from '../../../common/records/device.ts';
import type { OwnNumbers } from '../../../common/records/numbers.ts';
import type { CompanyIds } from '../../../common/records/pairing.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { companySetUp } from '../company-set-up.ts';
import type { DeviceMesh } from '../mesh/device-mesh.ts';
import { admitDevice, type Newcomer } from './admit-device.ts';
import { askWhoseDevicesAre } from './ask-whose.ts';
import { companyIdOf, myIdOf } from './company-id-code.ts';
import { CompanyKey } from './company-key.ts';
import {
  ceoDevice,
  isCeo,
  isGone,
  isIn,
  liveDevice,
  mayChangeCompany,
  mayRemoveDevices,
  standsFor,
} from './company-rights.ts';
import { DeviceRemovals } from './device-removals.ts';
import { recordNewcomer } from './list-newcomer.ts';
import { settleDeviceRelations } from './relations.ts';
import { certText, type DeviceCert, deviceRowOf, rowText, type SignedDeviceRow, userRowOf } from './signed-formats.ts';
import { SignedRows } from './signed-rows.ts';
import { forgetEarlierVouchers, restOnNobodyGone } from './vouchers.ts';

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'host'
  | 'identity'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'numbers'
  | 'pcs'
  | 'agents'
  | 'notifications'
  | 'devices'
  | 'workStop'
  | 'people'
>;

const maxListed = 256;

/** What discovery and the relay say of this device. */
export interface RelaySummary {
  cert?: DeviceCert;
  /** The users whose My ID it answers for. */
  users: number[];
  /** Fingerprints. */
  removed: string[];
}

/** Who belongs to the company, as this device knows and proves it. */
export class CompanyIsland {
  readonly keys: CompanyKey;
  readonly signed: SignedRows;
  readonly selfKey: string;
  readonly #removals: DeviceRemovals;
  readonly #listeners = new Set<() => void>();
  #stops: (() => void)[] = [];
  #appliesSoon = false;

  constructor(
    private readonly services: Needs,
    /** Ends a phone or browser. */
    removePhone: (deviceId: string) => Promise<void>,
  ) {
    this.selfKey = toBase64Url(services.identity.publicKey);
    this.keys = new CompanyKey(services);
    this.signed = new SignedRows(services, this.selfKey);
    this.#removals = new DeviceRemovals(services, this.signed, removePhone);
    // Before anything listens, and until the last link has ended: without it, a removed person's PC would be let in.
    services.devices.hooks.company = {
      ids: () => this.ids(),
      rows: () => this.signed.rows.map((row) => ({ ...row })),
      isRemoved: (key) => this.isRemoved(key),
      removalsOf: (key) => this.#removalsOf(key),
      disputedBy: (key) => this.#removals.disputed.by(key),
      leaves: (key) => this.#removals.signLeaving(key),
      heardRemovals: (said, deviceId, isProven) => this.#heardRemovals(said, deviceId, isProven),
      admit: (rows, key, deviceId) => this.admit(rows, { publicKey: toBase64Url(key), deviceId, kind: 'pc' }),
    };
    forgetEarlierVouchers(services);
    restOnNobodyGone(services.numbers);
  }

  get #mesh(): DeviceMesh {
    return this.services.devices;
  }

  async start(): Promise<void> {
    const { bus } = this.services;
    const mesh = this.#mesh;
    mesh.register('company.state', (payload, caller) => this.#receive(payload, caller));
    this.#stops = [
      this.keys.onChange(() => this.changed()),
      bus.on('device.upserted', ({ id, kind, self, status }) => {
        if (kind === 'pc' && !self && status === 'online') void this.linkUp(id);
      }),
      bus.on('settings.updated', () => void this.ensureKey()),
      bus.on('numbers.changed', () => this.#applyRightsSoon()),
      bus.on('person.upserted', () => this.#applyRightsSoon()),
    ];
    this.#applyRights();
    await this.keys.ready();
    await this.ensureKey();
    this.changed();
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  changed(): void {
    for (const listener of [...this.#listeners]) attempt(listener);
  }

  self(): OwnNumbers | undefined {
    return attempt(() => this.services.numbers.self());
  }

  ids(): CompanyIds {
    const { pub } = this.keys;
    const self = this.self();
    return dropUndefined({ companyId: pub && companyIdOf(pub), myId: pub && self && myIdOf(pub, self.user) });
  }

  certFor(device: number, user: number, key: string): DeviceCert {
    const cert = { company: this.keys.pub ?? '', device, user, key };
    return { ...cert, sig: this.keys.sign(certText(cert)) };
  }

  cert(): DeviceCert | undefined {
    const self = this.self();
    return self && this.keys.pub ? this.certFor(self.device, self.user, this.selfKey) : undefined;
  }

  /** This device's word for another that belongs to the company. */
  rowFor(key: string): SignedDeviceRow | undefined {
    const { numbers, identity } = this.services;
    const device = liveDevice(numbers, key);
    const user = device && numbers.user(device.user);
    if (!device || !user) return undefined;
    const row = { device: deviceRowOf(device), user: userRowOf(user), by: this.selfKey };
    return { ...row, sig: toBase64Url(identity.sign(Buffer.from(rowText(row)))) };
  }

  /** Has no place in the company now. */
  isRemoved(key: string): boolean {
    const { numbers } = this.services;
    const device = numbers.deviceByKey(key);
    return this.signed.isRemoved(key) || (device !== undefined && !isIn(numbers, device));
  }

  /** And does not come back, whoever vouches for it. */
  isGone(key: string): boolean {
    const { numbers } = this.services;
    const device = numbers.deviceByKey(key);
    return this.signed.isRemoved(key) || (device !== undefined && isGone(numbers, device));
  }

  /** Takes in a device that signed rows vouch for. */
  admit(rows: readonly JsonObject[], newcomer: Newcomer): Promise<boolean> {
    return admitDevice(this.services, this, rows, newcomer);
  }

  relay(): RelaySummary {
    const { numbers } = this.services;
    const self = this.self();
    const isLeading = ceoDevice(numbers, this.selfKey) !== undefined;
    const everybody = isLeading ? numbers.users().filter(({ status }) => status !== 'removed') : [];
    const users = isLeading ? everybody.map(({ n }) => n) : self ? [self.user] : [];
    const gone = numbers.devices({ withRemoved: true }).filter((device) => device.key && isGone(numbers, device));
    const keys = [...this.signed.removals, ...gone].map(({ key }) => key);
    const removed = [...new Set(keys)].map((key) => sha256Hex(fromBase64Url(key))).slice(0, maxListed);
    return dropUndefined({ cert: this.cert(), users: users.slice(0, maxListed), removed });
  }

  async ensureKey(): Promise<void> {
    await guardedAsync(this.services.log, 'company key not made', () => this.#ensureKey());
  }

  async #ensureKey(): Promise<void> {
    const { numbers, pcs } = this.services;
    if (this.keys.pub) return;
    if (this.keys.hasStoredRow()) {
      this.keys.ready();
      return;
    }
    // A member's PC takes the key of the company that it works for.
    const self = this.self();
    if (!companySetUp(this.services) || pcs.hasEmployer() || !self || !isCeo(numbers.user(self.user))) return;
    if (!(await this.keys.makeInitial())) await this.keys.ready();
  }

  /** Removes devices everywhere. What they had brought in stays on this PC's word, unless it is among them. */
  async remove(ids: readonly string[]): Promise<void> {
    await this.#removals.remove(ids, () => this.#refuse(mayRemoveDevices(this.services.numbers, this.selfKey)));
    this.changed();
    this.broadcast();
  }

  /** Those that a device had removed, which is out here now. With this PC's own id: whichever device that was. */
  takeBack(deviceId: string, ids: readonly string[]): void {
    const key = this.services.pcs.store.get(deviceId)?.publicKey;
    if (!key || (key !== this.selfKey && !this.isGone(key))) return;
    for (const { id, publicKey = '' } of this.#removals.disputed.by(key))
      if (ids.includes(id)) this.#removals.disputed.letIn(publicKey);
    this.changed();
  }

  /**
   * On a member's PC: a CEO still has these, and not the device that had removed them. On a CEO's, with its own id: their
   * person still has them, and whoever had removed them is out already.
   */
  async believe(deviceId: string, ids: readonly string[]): Promise<void> {
    const device = this.services.pcs.store.get(deviceId);
    const leads = ceoDevice(this.services.numbers, this.selfKey) !== undefined;
    if (leads && device?.self) return this.takeBack(deviceId, ids);
    if (!device || leads) throw new OstrelError('conflict', 'Remove the device instead.');
    await this.#removals.believe(ids, device);
    this.changed();
  }

  /** Whose word ends this PC's removal. */
  mayTakeBack(publicKey: string): boolean {
    return this.#removals.mayTakeBack(publicKey);
  }

  /** What a PC answered that was told of removals. Says whether this PC, which was removed, is in all the same. */
  heardStaying(answer: unknown, publicKey: string): boolean {
    return this.#removals.heardStaying(answer, publicKey);
  }

  async newCompanyId(): Promise<string> {
    this.#refuse(mayChangeCompany(this.services.numbers, this.selfKey));
    await this.keys.ready();
    const { pub } = await this.keys.make();
    this.broadcast();
    return companyIdOf(pub);
  }

  setCommOnly(deviceId: string, on: boolean): void {
    const { numbers, agents, pcs } = this.services;
    const device = numbers.deviceByRef(deviceId);
    if (!device) throw new OstrelError('not_found', 'This device is not in the devices list.');
    const isHome = ({ id, homes }: Agent) =>
      homes?.includes(deviceId) || (pcs.agentElsewhere(id) ?? pcs.self()?.id) === deviceId;
    const home = on ? agents.list().filter(isHome) : [];
    if (home.length > 0) {
      const labels = home.map(({ name }) => name).join(', ');
      const verb = home.length === 1 ? 'is' : 'are';
      const other = home.length === 1 ? 'that agent' : 'them';
      const text = `${labels} ${verb} at home on ${pcs.nameOf(deviceId) ?? device.name} – give ${other} another home first.`;
      throw new OstrelError('conflict', text);
    }
    numbers.setCommOnly(device.n, on);
    this.changed();
  }

  /** Brings a PC that came online up to date. */
  async linkUp(deviceId: string): Promise<void> {
    const { pcs, numbers, log } = this.services;
    const key = pcs.store.get(deviceId)?.publicKey;
    if (!key || !this.#mesh.isOnline(deviceId)) return;
    const device = liveDevice(numbers, key);
    if (device) guarded(log, 'a newcomer was not listed', () => recordNewcomer(this.services, device));
    // This PC's word for a device that another brought in would outlast that one.
    const row = device && standsFor(numbers, device) ? this.rowFor(key) : undefined;
    const state = { key: this.keys.grant(), rows: row && [row], removed: this.signed.removals };
    await this.#mesh
      .call(deviceId, 'company.state', dropUndefined(state))
      .then((answer) => this.heardStaying(answer, key))
      .catch((error) => log.debug('company state not sent', { deviceId, error: errorText(error) }));
  }

  broadcast(): void {
    for (const { id } of this.services.pcs.linked()) void this.linkUp(id);
  }

  /** Once for all that changes together: a stolen laptop may list hundreds of devices, and each has all others looked at. */
  #applyRightsSoon(): void {
    if (this.#appliesSoon) return;
    this.#appliesSoon = true;
    queueMicrotask(() => {
      this.#appliesSoon = false;
      if (this.#stops.length > 0) this.#applyRights();
    });
  }

  /** Of the PCs whose person was given another place in the company, or lost it. */
  #applyRights(): void {
    guarded(this.services.log, 'device relations not settled', () => settleDeviceRelations(this.services));
    guarded(this.services.log, 'not asked whose a device is', () => askWhoseDevicesAre(this.services));
    this.#mesh.followRights();
  }

  #removalsOf(key: string): (() => JsonObject[]) | undefined {
    const tell = this.#removals.about(key);
    return tell && (() => tell().map((removal) => ({ ...removal })));
  }

  /** It concerns this PC alone. */
  #heardRemovals(removed: unknown, deviceId: string, isProven: boolean): void {
    this.#removals.own.heard(this.signed.removalsIn({ removed }), {
      key: this.services.pcs.store.get(deviceId)?.publicKey ?? '',
      isProven,
    });
  }

  async #receive(payload: unknown, caller: string): Promise<JsonObject> {
    const { numbers, pcs } = this.services;
    const sender = pcs.store.get(caller)?.publicKey ?? '';
    if (!isPlainObject(payload) || !liveDevice(numbers, sender)) return { ok: true };
    const tookKey = await this.#takeKey(payload.key, sender);
    // There is room for few. One that others would not take this PC's place on must not push out one that they would.
    const counts = ceoDevice(numbers, sender) || isOwnDevice(liveDevice(numbers, sender), this.self());
    const given = counts ? this.signed.rowsIn(payload, sender) : [];
    const rows = given.filter((row) => this.signed.keepRow(row));
    const removals = this.signed.removalsIn(payload);
    const hasRemoved = this.#removals.take(removals, sender);
    if (tookKey || rows.length > 0 || hasRemoved) this.changed();
    if (tookKey) this.broadcast();
    // Whoever is out now may have removed some that stay.
    else if (hasRemoved) void this.linkUp(caller);
    return { ok: true, ...this.#removals.staying(removals, sender) };
  }

  async #takeKey(grant: unknown, sender: string): Promise<boolean> {
    const { numbers, pcs, log } = this.services;
    const device = pcs.store.list().find(({ publicKey }) => publicKey === sender);
    if (grant === undefined || !device || linkRole(device) === 'employee') return false;
    // Whom this PC works for decides; among equals a CEO's word.
    const isEmployer = device.joinedAs === 'employee';
    if (this.keys.hasStoredRow() && !isEmployer && !ceoDevice(numbers, sender)) return false;
    const take = () => this.keys.take(asObject(grant), isEmployer);
    return (await guardedAsync(log, 'company key from a linked device not kept', take)) ?? false;
  }

  #refuse(reason: string | undefined): void {
    if (!this.self()) throw new OstrelError('forbidden', 'This device has no numbers yet.');
    if (reason) throw new OstrelError('forbidden', reason);
  }
}
