import type { Numbers } from '../../numbers/numbers.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { deviceNumberOf, userNumberOf } from './read-wire.ts';

/** Of which sources a device may say that it has sent everything. What others wrote, their own devices vouch for. */
export function claimFilter(
  numbers: Pick<Numbers, 'device' | 'user'>,
  sender: SyncPeer,
  receiver: SyncPeer,
): (source: string) => boolean {
  if (numbers.device(sender.device)?.kind !== 'pc') return (source) => deviceNumberOf(source) === sender.device;
  const isCeo = (user: number) => numbers.user(user)?.role === 'ceo';
  // What members wrote stands in the company under its own stamps. Whether their own have all come, only their devices know.
  if (isCeo(sender.user) && isCeo(receiver.user)) return (source) => isCeo(userNumberOf(source));
  if (sender.user === receiver.user || isCeo(sender.user)) return () => true;
  // One that nobody has would only fill the lists.
  return (source) => userNumberOf(source) === sender.user && numbers.device(deviceNumberOf(source)) !== undefined;
}
