import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { ownHomeProvider } from '../../models/accounts/sign-ins/homes/home-places.ts';
import type { Services } from '../../services.ts';
import { otherHomes } from '../moves/home-pcs.ts';
import { sharedTables } from '../shared-tables.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { Seat } from './seat.ts';

/** Whether two devices that keep the same records share this one. The same for sending and for taking. */
export function isSharedAmongOwn(
  services: Pick<Services, 'agents' | 'pcs'>,
  { k, id }: Pick<SyncUnitWire, 'k' | 'id'>,
  [here, there]: [Seat, Seat],
  peer: SyncPeer,
): boolean {
  const areOnesOwn = here.user === there.user;
  // Another CEO's PC keeps the company's records too, but what its person has read and plans is theirs.
  if (k === 'reads' || k === 'calendar_events') return areOnesOwn;
  // Who is in the company, and as what, a member's PC hears from the company alone.
  if (k === 'people' && here.personId) return false;
  if (Object.hasOwn(sharedTables, k) || k === 'users' || k === 'devices') return true;
  if (!here.isPc || !there.isPc) return false;
  if (k === 'record' || k === 'blocks') return true;
  // What its person has read is theirs.
  if (k === 'tabs' || k === 'words') return areOnesOwn;
  if (k === 'home' || k === 'browser') return otherHomes(services, id.split(/[:@]/)[0] ?? '').includes(peer.id);
  return !here.personId && ['secrets', 'settings', 'file', 'push', 'vapid'].includes(k);
}

/** A plan's usage and its login go to the owner's PCs, and with a plan of the company to the members' PCs and back. */
export function isPlanShared(
  { accounts, kv }: Pick<Services, 'accounts' | 'kv'>,
  id: string,
  here: Seat,
  there: Seat,
): boolean {
  const account = accounts.get(id);
  if (!here.isPc || !there.isPc || account?.thisPcOnly) return false;
  if (here.personId === there.personId) return true;
  if (account?.auth !== 'cli' || !ownHomeProvider(account.provider)) return false;
  const isFromCompany = kv.has('sync.origin', `accounts/${id}`);
  return here.personId ? !there.personId && isFromCompany : !isFromCompany;
}
