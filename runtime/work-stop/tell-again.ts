import { backoffDelay, backoffTable } from '../../common/backoff.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import type { Services } from '../services.ts';

/**
 * A PC did not answer and can still be reached: a new link may have taken the place of the one on which it was told, or it
 * was busy. One that is away is told as it comes back.
 */
export async function tellAgain(
  { devices, db }: Pick<Services, 'devices' | 'db'>,
  pcId: string,
  tell: () => Promise<boolean>,
): Promise<void> {
  for (let tries = 1; ; tries++) {
    await new Promise<void>((resolve) => unrefTimers.set(resolve, backoffDelay(tries, backoffTable.send)));
    if (!db.isOpen || !devices.isOnline(pcId) || (await tell())) return;
  }
}
