import { isOwnDevice } from '../../../common/records/device.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { ceoDevice, restsOn } from './company-rights.ts';
import { knockMs } from './disputed-removals.ts';
import { type DeviceRemoval, readRemoval } from './signed-formats.ts';
import type { SignedRows } from './signed-rows.ts';

/** Holds this PC's own key once it was removed: whoever gets a backup of it is another PC. */
export const removedPlace = ['work', 'removed'] as const;

const place = ['company', 'removed-by'] as const;
const route = '#/settings/devices';

/** The word by which this PC was removed, as it heard it. */
export function ownRemoval({ kv }: Pick<Services, 'kv'>): DeviceRemoval | undefined {
  return readRemoval(kv.get(...place));
}

/**
 * The owner's device that has removed this PC, where this one has the last word: that device came in through it. Otherwise a
 * stolen laptop could end a company that has no further PC. The laptop itself has no such word against the PC that let it in.
 */
export function overruledRemover(services: Pick<Services, 'kv' | 'numbers'>): DeviceEntry | undefined {
  const { numbers } = services;
  const self = numbers.self();
  const remover = numbers.deviceByKey(ownRemoval(services)?.by ?? '');
  return self && remover && isOwnDevice(remover, self) && restsOn(numbers, remover, self.device) ? remover : undefined;
}

interface Teller {
  key: string;
  /** An older PC says it before it has proved its key. */
  isProven: boolean;
}

/** What others say of this PC's own removal. */
export class OwnRemoval {
  /** Of which PCs the person knows that they believe a device that was removed. */
  readonly #told = new Set<string>();

  constructor(
    private readonly services: Pick<
      Services,
      'numbers' | 'devices' | 'kv' | 'clock' | 'log' | 'notifications' | 'workStop' | 'pcs'
    >,
    private readonly signed: SignedRows,
    private readonly selfKey: string,
  ) {}

  /** Says whether it ends this PC's place in the company. */
  heard(removals: readonly DeviceRemoval[], { key: teller, isProven }: Teller): boolean {
    const { numbers, kv, clock, log, workStop } = this.services;
    const own = removals.filter(({ key }) => key === this.selfKey);
    // That PC may have met a stolen laptop first, which would end the owner's PC that way.
    const thief = own.find(({ by }) => this.signed.isRemoved(by))?.by;
    if (thief !== undefined) {
      this.#tellOfDeceived(thief, teller);
      return false;
    }
    const isCeosPc = (key: string) => ceoDevice(numbers, key)?.kind === 'pc';
    // An older PC signs one that isn't whole for whoever asks in this one's name: that holds for nobody who hands it on.
    const isSigned = own.some(({ by, kept }) => isCeosPc(by) && (kept !== undefined || !isProven));
    const counts = isSigned || (isProven && isCeosPc(teller));
    const removal = own.find(({ by }) => by !== teller) ?? own[0];
    if (!counts || !removal) return false;
    if (!workStop.isRemoved) {
      kv.set(...place, removal, clock.now());
      this.#tellOfRemoval(removal);
    }
    void guardedAsync(log, 'agent work of a removed PC not ended', () => workStop.remove());
    return true;
  }

  #tellOfRemoval({ by }: DeviceRemoval): void {
    const { numbers, notifications } = this.services;
    const [self, remover] = [ceoDevice(numbers, this.selfKey), numbers.deviceByKey(by)];
    if (!remover || !isOwnDevice(remover, self)) return;
    const whatToDo = overruledRemover(this.services)
      ? `remove ${remover.name} here in Settings › Devices. This PC then goes on.`
      : `remove ${remover.name} on another of your PCs, and tick there that you still have this one. It then goes on by itself.`;
    notifications.notify('this PC', {
      kind: 'important',
      title: `${remover.name} removed this PC from the company`,
      body: `If that was not you, ${whatToDo}`,
      route,
    });
  }

  #tellOfDeceived(thief: string, teller: string): void {
    const { numbers, notifications, devices: mesh, pcs } = this.services;
    const [name = 'A device', pc] = [numbers.deviceByKey(thief)?.name, numbers.deviceByKey(teller)];
    if (!pc || this.#told.has(teller)) return;
    this.#told.add(teller);
    // Its person is asked once this PC has come again.
    unrefTimers.set(() => mesh.linked(pc.ref, 'inviter'), 2 * knockMs);
    const isOwn = isOwnDevice(pc, numbers.self());
    const there = pcs.nameOf(pc.ref) ?? pc.name;
    const whatToDo = isOwn
      ? `Remove ${name} on ${there} too: it then asks there whether you still have this PC.`
      : `${numbers.user(pc.user)?.name ?? 'Its person'} is asked there whether that is true: tell them that you still have this PC.`;
    notifications.notify('this PC', {
      kind: 'important',
      title: `${there} no longer lets this PC in`,
      body: `${name}, which was removed, told it to. ${whatToDo}`,
      route,
    });
  }
}
