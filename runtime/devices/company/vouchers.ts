import type { Services } from '../../services.ts';
import { isGone } from './company-rights.ts';

const mark = ['company', 'vouchers'] as const;

/** Devices that came in before a voucher's end counted stay, though whoever brought them in was removed. */
export function forgetEarlierVouchers({ numbers, kv, clock }: Pick<Services, 'numbers' | 'kv' | 'clock'>): void {
  if (kv.has(...mark)) return;
  const devices = numbers.devices({ withRemoved: true });
  const gone = new Set(devices.filter((device) => isGone(numbers, device)).map(({ n }) => n));
  const left = devices.filter(({ addedBy }) => addedBy !== undefined && gone.has(addedBy));
  numbers.setAddedBy(
    left.map(({ n }) => n),
    undefined,
  );
  kv.set(...mark, true, clock.now());
}

/** This PC stays when the one is removed that had let it in. A device that joins later would take it for removed as well. */
export function restOnNobodyGone(numbers: Services['numbers']): void {
  const self = numbers.device(numbers.self()?.device ?? 0);
  const met = new Set<number>();
  let voucher = numbers.device(self?.addedBy ?? 0);
  while (voucher && isGone(numbers, voucher)) {
    const { addedBy = 0, n } = voucher;
    met.add(n);
    voucher = met.has(addedBy) ? undefined : numbers.device(addedBy);
  }
  if (self && self.addedBy !== voucher?.n) numbers.setAddedBy([self.n], voucher?.n);
}

/** Another device takes the place of one that goes of itself, and what that had brought in stays. */
export function passOnVouching(numbers: Services['numbers'], deviceId: string, heir: number | undefined): void {
  const { n } = numbers.deviceByRef(deviceId) ?? {};
  const left = numbers.devices().filter(({ addedBy }) => n !== undefined && addedBy === n);
  numbers.setAddedBy(
    left.map((device) => device.n),
    heir,
  );
}
