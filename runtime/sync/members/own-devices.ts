import { crossesTo, type Receiver } from '../../../common/devices/crossings.ts';
import { ownHomeProvider } from '../../../common/models/coding-agents.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import { otherHomes } from '../moves/home-pcs.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { Seat } from './seat.ts';

/** Whether two devices that keep the same records share this one. The same for sending and for taking. */
export function isSharedAmongOwn(
  services: Pick<Services, 'agents' | 'pcs'>,
  { k, id }: Pick<SyncUnitWire, 'k' | 'id'>,
  seats: [Seat, Seat],
  peer: SyncPeer,
): boolean {
  const extent = crossesTo(k, receiverOf(seats));
  // Of an agent's projects and browser, a PC has what is at home there.
  return extent === 'some' ? otherHomes(services, id.split(/[:@]/)[0] ?? '').includes(peer.id) : extent === 'all';
}

/** The other device, as the list of what crosses calls it. Of two that keep the same records, either may be the one that sends. */
export function receiverOf([here, there]: [Seat, Seat]): Receiver {
  if (here.personId !== there.personId)
    return there.personId === undefined ? 'company' : there.isPc ? 'colleaguesPc' : 'colleaguesPhone';
  if (here.personId !== undefined) return there.isPc ? 'furtherPc' : 'furtherPhone';
  if (here.user !== there.user) return 'partnersPc';
  return there.isPc ? 'ownPc' : 'ownPhone';
}

/**
 * A plan's usage and its login go to the owner's PCs. With a plan of the company they go to the PCs of those members who were
 * given the plans, and back.
 */
export function isPlanShared(
  { accounts, kv, people }: Pick<Services, 'accounts' | 'kv' | 'people'>,
  id: string,
  here: Seat,
  there: Seat,
): boolean {
  const account = accounts.get(id);
  const extent = crossesTo('logins', receiverOf([here, there]));
  if (!extent || !there.isPc || account?.thisPcOnly) return false;
  if (extent === 'all') return true;
  if (account?.auth !== 'cli' || !ownHomeProvider(account.provider)) return false;
  const isFromCompany = kv.has('sync.origin', `accounts/${id}`);
  if (here.personId) return isFromCompany;
  return !isFromCompany && people.repo.get(there.personId ?? '')?.scopes.plans === true;
}
