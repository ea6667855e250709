import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import type { Device } from '../../../common/records/device.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { knows } from '../known-since.ts';
import { ceoDevice, isCeo, isGone, isIn, liveDevice, restsOn } from './company-rights.ts';
import { DisputedRemovals } from './disputed-removals.ts';
import { OwnRemoval, ownRemoval } from './own-removal.ts';
import { type DeviceRemoval, keptText, removalText } from './signed-formats.ts';
import type { SignedRows } from './signed-rows.ts';
import { restOnNobodyGone } from './vouchers.ts';

type Needs = Pick<
  Services,
  'identity' | 'numbers' | 'pcs' | 'devices' | 'clock' | 'log' | 'notifications' | 'workStop' | 'kv'
>;

/** A thief may have let in hundreds. */
const endedAtOnce = 25;

/** Takes devices out of the company, and settles what becomes of those that they had brought in. */
export class DeviceRemovals {
  readonly #selfKey: string;
  readonly own: OwnRemoval;
  readonly disputed: DisputedRemovals;

  constructor(
    private readonly services: Needs,
    private readonly signed: SignedRows,
    /** Ends a phone or browser. */
    private readonly removePhone: (deviceId: string) => Promise<void>,
  ) {
    this.#selfKey = toBase64Url(services.identity.publicKey);
    this.own = new OwnRemoval(services, signed, this.#selfKey);
    this.disputed = new DisputedRemovals(services, signed, this.#selfKey);
  }

  /** `check` throws where this PC may not remove a device from the others. */
  async remove(ids: readonly string[], check: () => void): Promise<void> {
    const { numbers, pcs, clock } = this.services;
    const devices = ids.flatMap((id) => pcs.store.get(id) ?? []);
    const keyed = devices.flatMap(({ publicKey, n }) => (publicKey ? { key: publicKey, n } : []));
    if (keyed.length > 0) check();
    if (devices.some(({ self }) => self)) throwBadRequest('This device cannot remove itself.');
    const gone = devices.flatMap(({ n }) => n ?? []);
    const kept = numbers.devices().filter((device) => {
      const isLetIn = device.addedBy !== undefined && gone.includes(device.addedBy) && !gone.includes(device.n);
      return isLetIn && device.key !== this.#selfKey && isIn(numbers, device);
    });
    for (const { key, n } of keyed) {
      const left = kept.flatMap((device) => (device.addedBy === n && device.key ? device.key : []));
      this.signed.keepRemoval(this.#sign({ key, at: clock.now(), by: this.#selfKey, kept: left }));
    }
    // First: without a voucher, they would lose their links for a moment.
    numbers.setAddedBy(numbersOf(kept), numbers.self()?.device);
    await this.#endAll(devices.map(({ id }) => id));
    restOnNobodyGone(numbers);
  }

  /** A CEO's PC goes of itself: the others take no unsigned word for that. */
  signLeaving(key: string): void {
    const { numbers, clock } = this.services;
    const device = ceoDevice(numbers, key);
    if (device?.kind !== 'pc' || !ceoDevice(numbers, this.#selfKey)) return;
    const kept = numbers.devices().flatMap(({ addedBy, key: one }) => (addedBy === device.n && one ? one : []));
    this.signed.keepRemoval(this.#sign({ key, at: clock.now(), by: this.#selfKey, kept }));
  }

  /** From another device, which has proved its key. Says whether any was news. */
  take(removals: readonly DeviceRemoval[], teller: string): boolean {
    const { numbers, pcs } = this.services;
    let before: DeviceEntry[] | undefined;
    const gone: string[] = [];
    for (const removal of removals) {
      if (removal.key === this.#selfKey) {
        if (this.own.heard(removals, { key: teller, isProven: true })) return true;
        continue;
      }
      // The one before may have removed its signer.
      // A phone has no word of its own: on one, another CEO removes neither the owner's devices nor a CEO's.
      if (ceoDevice(numbers, removal.by)?.kind !== 'pc') continue;
      if (!this.signed.keepRemoval(removal)) continue;
      before ??= numbers.devices().filter((device) => isIn(numbers, device));
      this.#passOn(removal);
      gone.push(...pcs.store.withKey(removal.key).filter((id) => pcs.store.get(id)?.revokedAt === undefined));
    }
    const were = before;
    if (were) void this.#endAll(gone).then(() => this.#tellOfStranded(were));
    return before !== undefined;
  }

  /**
   * For a device that was removed: gives what it hears of that, on a link on which both have proved who they are. That alone
   * makes it this PC's own word, too.
   */
  about(key: string): (() => DeviceRemoval[]) | undefined {
    const removal = this.signed.removals.find((each) => each.key === key);
    return removal && (() => this.#tell(removal));
  }

  #tell(removal: DeviceRemoval): DeviceRemoval[] {
    const { numbers, pcs } = this.services;
    const { key, at, by } = removal;
    this.disputed.knocked(removal);
    const device = pcs.store.list({ includeRevoked: true }).find(({ publicKey }) => publicKey === key);
    // An older PC goes by signatures of those that it knows, and whoever removed it may have come after it had left.
    const isStranger = (numbers.deviceByKey(by)?.addedAt ?? 0) > (device?.lastSeenAt ?? 0);
    if (!isStranger || knows(device, 'provenRemovals') || !ceoDevice(numbers, this.#selfKey)) return [removal];
    return [removal, this.#signBare({ key, at, by: this.#selfKey })];
  }

  /**
   * For a PC that takes devices for removed: those that are in all the same, since whoever had removed them is out. Of others
   * than itself it hears that only where a person has said so.
   */
  staying(told: readonly DeviceRemoval[], asker: string): JsonObject {
    const { numbers } = this.services;
    const staying = told.filter(({ key, by }) => {
      const isIn = liveDevice(numbers, key) !== undefined && !this.signed.isRemoved(key);
      return isIn && this.signed.isRemoved(by) && (key === asker || this.disputed.isBack(key));
    });
    if (staying.length === 0) return {};
    const removed = this.signed.removals.filter(({ key }) => staying.some(({ by }) => by === key));
    return { stays: staying.map(({ key }) => key), removed };
  }

  /** Whose word ends this PC's own removal. */
  mayTakeBack(key: string): boolean {
    return ceoDevice(this.services.numbers, key)?.kind === 'pc' || this.#sharesRemover(key);
  }

  /** A stolen laptop may have removed all of the owner's PCs, and told each of the others. What it let in itself has no say. */
  #sharesRemover(key: string): boolean {
    const { numbers, workStop } = this.services;
    const by = workStop.isClosed ? ownRemoval(this.services)?.by : undefined;
    const [device, remover] = [numbers.deviceByKey(key), numbers.deviceByKey(by ?? '')];
    if (device?.kind !== 'pc' || !remover || !isCeo(numbers.user(device.user))) return false;
    return this.signed.removals.some((one) => one.key === key && one.by === by) && !restsOn(numbers, device, remover.n);
  }

  /** A PC that was told of removals answers which devices stay. Says whether this one does. */
  heardStaying(answer: unknown, teller: string): boolean {
    const { numbers } = this.services;
    const given = asObject(answer);
    const stays: unknown[] = Array.isArray(given.stays) ? given.stays : [];
    if (stays.includes(this.#selfKey) && this.#sharesRemover(teller)) this.disputed.letIn(teller);
    if (stays.length === 0 || ceoDevice(numbers, teller)?.kind !== 'pc') return false;
    this.take(this.signed.removalsIn(given), teller);
    for (const { key, by } of this.signed.removals) {
      // Not while that device is in, which says otherwise.
      if (!stays.includes(key) || !this.signed.isRemoved(by)) continue;
      this.disputed.letIn(key);
      this.#restOn(key, teller);
    }
    return stays.includes(this.#selfKey) && this.signed.isRemoved(ownRemoval(this.services)?.by ?? '');
  }

  /**
   * On a member's PC, whose person has asked a CEO which of two PCs that one still has. It holds here alone, until the other
   * PC tells what it had removed.
   */
  async believe(ids: readonly string[], over: Device): Promise<void> {
    const { publicKey: key = '' } = over;
    const back = this.disputed.by(key).filter(({ id }) => ids.includes(id));
    if (back.length === 0) throw new OstrelError('conflict', 'No PC that it removed asks to link.');
    this.signed.keepRemoval(this.#signBare({ key, at: this.services.clock.now(), by: this.#selfKey }));
    await this.#end(over.id);
    for (const { publicKey = '' } of back) this.disputed.letIn(publicKey);
  }

  /** The device is in on the word of the other one, and goes with it. */
  #restOn(key: string, voucher: string): void {
    const { numbers } = this.services;
    const [device, by] = [numbers.deviceByKey(key), numbers.deviceByKey(voucher)];
    if (!device || !by) return;
    if (restsOn(numbers, by, device.n)) numbers.setAddedBy([by.n], device.addedBy);
    numbers.setAddedBy([device.n], by.n);
  }

  /** Without a word on what the device had let in. */
  #signBare(removal: Omit<DeviceRemoval, 'sig' | 'keptSig'>): DeviceRemoval {
    const { keptSig: _, ...bare } = this.#sign(removal);
    return bare;
  }

  #sign(removal: Omit<DeviceRemoval, 'sig' | 'keptSig'>): DeviceRemoval {
    const sign = (text: string) => toBase64Url(this.services.identity.sign(Buffer.from(text)));
    return { ...removal, sig: sign(removalText(removal)), keptSig: sign(keptText(removal)) };
  }

  /** What the removed device had brought in, and its remover kept, is in on the remover's word. */
  #passOn({ key, by, kept = [] }: DeviceRemoval): void {
    const { numbers } = this.services;
    const [gone, heir] = [numbers.deviceByKey(key), numbers.deviceByKey(by)];
    if (!gone || !heir) return;
    const left = numbers.devices().filter((device) => device.addedBy === gone.n && kept.includes(device.key));
    numbers.setAddedBy(numbersOf(left), heir.n);
    if (restsOn(numbers, heir, gone.n)) numbers.setAddedBy([heir.n], gone.addedBy);
  }

  /** Whoever removed a device elsewhere may not have known all that it had brought in. */
  #tellOfStranded(before: readonly DeviceEntry[]): void {
    const { numbers, notifications } = this.services;
    if (!ceoDevice(numbers, this.#selfKey)) return;
    const stranded = before.filter(({ n, key }) => {
      const device = numbers.device(n);
      // A browser without a key works on the PC alone where it signed in.
      return device && key && !isGone(numbers, device) && !isIn(numbers, device);
    });
    if (stranded.length === 0) return;
    notifications.notify('this PC', {
      kind: 'important',
      title: `${stranded.map(({ name }) => name).join(', ')} lost access`,
      body: 'The device that had brought it in was removed. Remove it too in Settings › Devices, or add it again there.',
      route: '#/settings/devices',
    });
  }

  async #endAll(ids: readonly string[]): Promise<void> {
    for (let ended = 0; ended < ids.length; ended += endedAtOnce) {
      if (ended > 0) await nextRound();
      await Promise.all(ids.slice(ended, ended + endedAtOnce).map((id) => this.#end(id)));
    }
  }

  async #end(deviceId: string): Promise<void> {
    const { pcs, devices: mesh, log } = this.services;
    await guardedAsync(log, 'a removal was not applied here', async () => {
      if (pcs.store.get(deviceId)?.kind === 'pc') mesh.revoke(deviceId);
      else await this.removePhone(deviceId);
    });
  }
}

function numbersOf(devices: readonly DeviceEntry[]): number[] {
  return devices.map(({ n }) => n);
}
