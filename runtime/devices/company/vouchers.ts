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

/** Another device takes the place of one that goes of itself, and what that had brought in stays. */
export function passOnVouching(numbers: Services['numbers'], deviceId: string, heir: number | undefined): void {
  const { n } = numbers.deviceByRef(deviceId) ?? {};
  const left = numbers.devices().filter(({ addedBy }) => n !== undefined && addedBy === n);
  numbers.setAddedBy(
    left.map((device) => device.n),
    heir,
  );
}
