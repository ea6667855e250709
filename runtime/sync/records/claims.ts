import type { Services } from '../../services.ts';
import { keepsCompany, seatOf } from '../members/seat.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { deviceNumberOf, userNumberOf } from './read-wire.ts';

type Numbered = Pick<SyncPeer, 'device' | 'user'>;

/** Of which sources a device may say that it has sent everything. What others wrote, their own devices vouch for. */
export function claimFilter(
  { db }: Pick<Services, 'db'>,
  sender: Numbered,
  receiver: Numbered,
): (source: string) => boolean {
  const [from, to] = [seatOf(db, sender.device), seatOf(db, receiver.device)];
  if (!from?.isPc) return (source) => deviceNumberOf(source) === sender.device;
  const isMembers = (source: string) => seatOf(db, deviceNumberOf(source))?.person !== undefined;
  if (from.person === to?.person) {
    // What members wrote stands in the company under its own stamps. Whether their own have all come, only their devices know.
    return from.person ? () => true : (source) => !isMembers(source);
  }
  // A PC that joined as a member's has no more than that member's part, whatever they are now.
  return from.person ? (source) => userNumberOf(source) === sender.user && isMembers(source) : () => true;
}

/** Both are PCs that keep the company's own records, and share them all. */
export function bothKeepCompany({ db }: Pick<Services, 'db'>, ...pair: [SyncPeer | undefined, SyncPeer]): boolean {
  return pair.every((device) => device !== undefined && keepsCompany(db, device.device));
}
