import { type Device, isOwnDevice } from '../../../common/records/device.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { ceoDevice, isCeo } from './company-rights.ts';
import type { DeviceRemoval } from './signed-formats.ts';
import type { SignedRows } from './signed-rows.ts';

/** One that was told goes at once, though it may have dialled several ways. */
export const knockMs = minuteMs;
const backPlace = 'company.back';
const askedPlace = 'company.asked-back';

/**
 * PCs of CEOs that another one has removed, and that still ask to link: they say the same of that one. Nothing here tells
 * which of the two was stolen, so a person does.
 */
export class DisputedRemovals {
  /** When each first asked although it had been told. */
  readonly #knocks = new Map<string, { since: number; again?: true }>();

  constructor(
    private readonly services: Pick<Services, 'numbers' | 'pcs' | 'devices' | 'clock' | 'notifications' | 'kv'>,
    private readonly signed: SignedRows,
    private readonly selfKey: string,
  ) {}

  /**
   * Which PCs the device with this key had removed. Its own ones a person may still have though they ask no more. With this
   * PC's key: those that still ask, and whose remover is out itself, so that it can be removed no more.
   */
  by(by: string): Device[] {
    const isDisputed = (one: DeviceRemoval) => {
      const device = this.#ceosPc(one.key);
      const asks = this.#knocks.get(one.key)?.again === true;
      if (by === this.selfKey) return device && asks && this.signed.isRemoved(one.by);
      return device && one.by === by && (asks || isOwnDevice(device, this.services.numbers.self()));
    };
    const disputed = this.signed.removals.filter(isDisputed);
    return this.services.pcs.store
      .list({ kinds: ['pc'], includeRevoked: true })
      .filter(({ publicKey }) => disputed.some(({ key }) => key === publicKey));
  }

  /** Its person still has it, and the device is out that had removed it. */
  letIn(key: string): void {
    const { pcs, devices: mesh, kv, clock } = this.services;
    this.signed.dropRemoval(key);
    this.#knocks.delete(key);
    kv.set(backPlace, key, true, clock.now());
    const { id } = pcs.store.list({ includeRevoked: true }).find(({ publicKey }) => publicKey === key) ?? {};
    if (!id) return;
    pcs.store.patch(id, { status: 'offline', revokedAt: undefined });
    pcs.emit(id);
    mesh.linked(id, 'inviter');
  }

  /** Whether a person has said so, here or on another CEO's PC. */
  isBack(key: string): boolean {
    return this.services.kv.has(backPlace, key);
  }

  /** A PC that was removed asks to link, and has proved its key. */
  knocked({ key, by }: DeviceRemoval): void {
    const { numbers, pcs, clock } = this.services;
    const isOut = this.signed.isRemoved(by) && ceoDevice(numbers, this.selfKey) !== undefined;
    const remover = by === this.selfKey ? undefined : isOut ? numbers.deviceByKey(by) : ceoDevice(numbers, by);
    const device = this.#ceosPc(key);
    if (!remover || !device) return;
    const known = this.#knocks.get(key) ?? { since: clock.now() };
    this.#knocks.set(key, known);
    if (known.again || Math.abs(clock.now() - known.since) < knockMs) return;
    known.again = true;
    pcs.emit(isOut ? (pcs.self()?.id ?? '') : remover.ref);
    if (isOut) this.#askAfterwards(device, remover.name);
    else this.#ask(device, remover.name);
  }

  #ask(device: DeviceEntry, remover: string): void {
    const { name, user } = device;
    const { numbers, notifications } = this.services;
    const owner = numbers.user(user)?.name;
    const isOwn = isOwnDevice(device, numbers.self());
    const [title, body] = isOwn
      ? [
          `Do you still have ${name}?`,
          `${remover} removed it from the company, but it still asks to link with this PC. If you have ${name}, and ${remover} is not yours any more, remove ${remover} here in Settings › Devices. Otherwise, nothing is to be done.`,
        ]
      : [
          `Does ${owner} still have ${name}?`,
          `${remover} removed it from the company, but it still asks to link with this PC. Ask ${owner} in person or by phone. If they have ${name}, and ${remover} is lost or stolen, ${ceoDevice(numbers, this.selfKey) ? `remove ${remover} here` : 'say so'} in Settings › Devices. Otherwise, nothing is to be done.`,
        ];
    notifications.notify('this PC', { kind: 'important', title, body, route: '#/settings/devices' });
  }

  /** Once: a PC that was given away may ask for years. */
  #askAfterwards(device: DeviceEntry, remover: string): void {
    const { name, user, key = '' } = device;
    const { numbers, notifications, kv, clock } = this.services;
    if (!kv.insert(askedPlace, key, true, clock.now())) return;
    const owner = isOwnDevice(device, numbers.self()) ? undefined : numbers.user(user)?.name;
    const whose = owner ? `Ask ${owner} in person or by phone. If they have ${name}` : `If you have ${name}`;
    notifications.notify('this PC', {
      kind: 'important',
      title: `${owner ? `Does ${owner}` : 'Do you'} still have ${name}?`,
      body: `${remover} had removed it from the company, and was then removed too. ${name} still asks to link with this PC. ${whose}, say so here in Settings › Devices. Otherwise, nothing is to be done.`,
      route: '#/settings/devices',
    });
  }

  #ceosPc(key: string): DeviceEntry | undefined {
    const { numbers } = this.services;
    const device = numbers.deviceByKey(key);
    return device?.kind === 'pc' && isCeo(numbers.user(device.user)) ? device : undefined;
  }
}
