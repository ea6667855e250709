import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { ceoDevice, isCeo } from './company-rights.ts';
import type { DeviceRemoval } from './signed-formats.ts';
import type { SignedRows } from './signed-rows.ts';

/** One that was told goes at once, though it may have dialled several ways. */
export const knockMs = minuteMs;

/**
 * The person's PCs that another of theirs has removed, and that still ask to link: they say the same of that one. Nothing here
 * tells which of the two was stolen, so the person does.
 */
export class DisputedRemovals {
  /** When each first asked although it had been told. */
  readonly #knocks = new Map<string, { since: number; again?: true }>();

  constructor(
    private readonly services: Pick<Services, 'numbers' | 'pcs' | 'devices' | 'clock' | 'notifications'>,
    private readonly signed: SignedRows,
  ) {}

  /** Which PCs the device with this key had removed. */
  by(by: string): Device[] {
    const { pcs } = this.services;
    const disputed = this.signed.removals.filter((one) => one.by === by && this.#knocks.get(one.key)?.again);
    return pcs.store
      .list({ kinds: ['pc'], includeRevoked: true })
      .filter(({ publicKey }) => disputed.some(({ key }) => key === publicKey));
  }

  /** The person still has these, and removes the device that had removed them. */
  takeBack(by: string, ids: readonly string[]): void {
    const { pcs, devices: mesh } = this.services;
    for (const { id, publicKey = '' } of this.by(by).filter((one) => ids.includes(one.id))) {
      this.signed.dropRemoval(publicKey);
      this.#knocks.delete(publicKey);
      pcs.store.patch(id, { status: 'offline', revokedAt: undefined });
      pcs.emit(id);
      mesh.linked(id, 'inviter');
    }
  }

  /** A PC that was removed asks to link. */
  knocked({ key, by }: DeviceRemoval): void {
    const { numbers, pcs, clock, notifications } = this.services;
    const remover = by === numbers.device(numbers.self()?.device ?? 0)?.key ? undefined : ceoDevice(numbers, by);
    const device = numbers.deviceByKey(key);
    if (!remover || device?.kind !== 'pc' || device.user !== numbers.self()?.user || !isCeo(numbers.user(device.user)))
      return;
    const known = this.#knocks.get(key) ?? { since: clock.now() };
    this.#knocks.set(key, known);
    if (known.again || clock.now() - known.since < knockMs) return;
    known.again = true;
    pcs.emit(remover.ref);
    notifications.notify({
      kind: 'important',
      title: `Do you still have ${device.name}?`,
      body: `${remover.name} removed it from the company, but it still asks to link with this PC. If you have ${device.name}, and ${remover.name} is not yours any more, remove ${remover.name} here in Settings › Devices. Otherwise, nothing is to be done.`,
      route: '#/settings/devices',
    });
  }
}
