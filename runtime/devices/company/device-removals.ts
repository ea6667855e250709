import { throwBadRequest } from '../../../common/errors.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { ceoDevice, isGone, isIn, restsOn } from './company-rights.ts';
import { DisputedRemovals, knockMs } from './disputed-removals.ts';
import { type DeviceRemoval, keptText, removalText } from './signed-formats.ts';
import type { SignedRows } from './signed-rows.ts';
import { restOnNobodyGone } from './vouchers.ts';

type Needs = Pick<
  Services,
  'identity' | 'numbers' | 'pcs' | 'devices' | 'clock' | 'log' | 'notifications' | 'workStop'
>;

/** Takes devices out of the company, and settles what becomes of those that they had brought in. */
export class DeviceRemovals {
  readonly #selfKey: string;
  /** Of which PCs the person knows that they believe a device that was removed. */
  readonly #told = new Set<string>();
  readonly disputed: DisputedRemovals;

  constructor(
    private readonly services: Needs,
    private readonly signed: SignedRows,
    /** Ends a phone or browser. */
    private readonly removePhone: (deviceId: string) => Promise<void>,
  ) {
    this.#selfKey = toBase64Url(services.identity.publicKey);
    this.disputed = new DisputedRemovals(services, signed);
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
    await Promise.all(devices.map(({ id }) => this.#end(id)));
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

  /**
   * What a PC answers that no longer lets this one in. It may have it from a device that was removed here while it was off: a
   * stolen laptop would end the owner's PC that way.
   */
  refused(removals: readonly DeviceRemoval[]): void {
    const { numbers, notifications, devices: mesh } = this.services;
    const isOut = (key: string) => this.signed.removals.some((own) => own.key === key && own.by === this.#selfKey);
    const thief = removals.find(({ by }) => isOut(by))?.by;
    if (thief === undefined) {
      this.take(removals);
      return;
    }
    const deceived = removals.find(({ by }) => ceoDevice(numbers, by))?.by;
    const [name = 'A device', pc] = [thief, deceived ?? ''].map((key) => numbers.deviceByKey(key)?.name);
    if (!pc || this.#told.has(pc)) return;
    this.#told.add(pc);
    // Its person is asked once this PC has come again.
    const { ref = '' } = numbers.deviceByKey(deceived ?? '') ?? {};
    unrefTimers.set(() => mesh.linked(ref, 'inviter'), 2 * knockMs);
    notifications.notify({
      kind: 'important',
      title: `${pc} no longer lets this PC in`,
      body: `${name}, which you removed here, told it to. Remove ${name} on ${pc} too: it then asks there whether you still have this PC.`,
      route: '#/settings/devices',
    });
  }

  /** From another device. Says whether any was news. */
  take(removals: readonly DeviceRemoval[]): boolean {
    const { numbers, pcs, workStop, log } = this.services;
    let before: DeviceEntry[] | undefined;
    for (const removal of removals) {
      // The one before may have removed its signer.
      // A phone has no word of its own: on one, another CEO removes neither the owner's devices nor a CEO's.
      if (ceoDevice(numbers, removal.by)?.kind !== 'pc') continue;
      if (removal.key === this.#selfKey) {
        void guardedAsync(log, 'agent work of a removed PC not ended', () => workStop.remove());
        return true;
      }
      if (!this.signed.keepRemoval(removal)) continue;
      before ??= numbers.devices().filter((device) => isIn(numbers, device));
      this.#passOn(removal);
      const { id } = pcs.store.list().find(({ publicKey, self }) => publicKey === removal.key && !self) ?? {};
      if (id) void this.#end(id);
    }
    if (before) this.#tellOfStranded(before);
    return before !== undefined;
  }

  /** For the device that it names. This PC gives its own word too: whoever removed it may have come after it had left. */
  about(key: string): DeviceRemoval[] {
    const removal = this.signed.removals.find((each) => each.key === key);
    if (!removal) return [];
    this.disputed.knocked(removal);
    const { at, by } = removal;
    const isConfirmed = by !== this.#selfKey && ceoDevice(this.services.numbers, this.#selfKey);
    const { kept: _, keptSig: __, ...told } = removal;
    if (!isConfirmed) return [told];
    // Whoever asks has proved nothing yet: it is no word on what that device had let in.
    const { keptSig: ___, ...own } = this.#sign({ key, at, by: this.#selfKey });
    return [told, own];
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
    const stranded = before.filter(({ n }) => {
      const device = numbers.device(n);
      return device && !isGone(numbers, device) && !isIn(numbers, device);
    });
    if (stranded.length === 0) return;
    notifications.notify({
      kind: 'important',
      title: `${stranded.map(({ name }) => name).join(', ')} lost access`,
      body: 'The device that had brought it in was removed. Remove it too in Settings › Devices, or add it again there.',
      route: '#/settings/devices',
    });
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
