import { readVector } from '../../../common/records/read-sync-unit.ts';
import type { VersionVector } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { keepsCompany, seatOf } from '../members/seat.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { deviceNumberOf, filterSources, userNumberOf } from './read-wire.ts';
import type { SyncRecords } from './sync-records.ts';

type Numbered = Pick<SyncPeer, 'device' | 'user'>;

/** Of which sources a device may say that it has sent everything. What others wrote, their own devices vouch for. */
export function claimFilter(
  { db }: Pick<Services, 'db'>,
  sender: Numbered,
  receiver: Numbered,
): (source: string) => boolean {
  const [from, to] = [seatOf(db, sender.device), seatOf(db, receiver.device)];
  if (!from?.isPc) return (source) => deviceNumberOf(source) === sender.device;
  const isMembers = (source: string) => seatOf(db, deviceNumberOf(source))?.personId !== undefined;
  if (from.personId === to?.personId) {
    // What members wrote stands in the company under its own stamps. Whether their own have all come, only their devices know.
    return from.personId ? () => true : (source) => !isMembers(source);
  }
  // A PC that joined as a member's has no more than that member's part, whatever they are now.
  return from.personId ? (source) => userNumberOf(source) === sender.user && isMembers(source) : () => true;
}

/** Both are PCs that keep the company's own records, and share them all. */
export function bothKeepCompany({ db }: Pick<Services, 'db'>, ...pair: [SyncPeer | undefined, SyncPeer]): boolean {
  return pair.every((device) => device !== undefined && keepsCompany(db, device.device));
}

/**
 * What another device says that it holds. A member's may make up tens of thousands of sources, and to look up each would hold
 * up everybody else for seconds: from there, only those count that the lists know.
 */
export function readHeldVersions(records: SyncRecords, value: unknown, from: SyncPeer): VersionVector {
  const { db } = records.services;
  const [vector, self] = [readVector(value), records.self()];
  const member = seatOf(db, from.device)?.personId;
  return member && self && member !== seatOf(db, self.device)?.personId ? ofKnownSources(db, vector) : vector;
}

export function ofKnownSources(db: Database, vector: VersionVector): VersionVector {
  const numbersIn = (sql: string) => new Set(db.all<{ n: number }>(sql).map(({ n }) => n));
  const users = numbersIn('SELECT n FROM users');
  const devices = numbersIn('SELECT n FROM devices WHERE n IS NOT NULL');
  return filterSources(vector, (source) => users.has(userNumberOf(source)) && devices.has(deviceNumberOf(source)));
}
