import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { keepsCompany, seatOf } from './seat.ts';

type Needs = Pick<Services, 'db' | 'numbers' | 'sync'>;

/** Whether this PC of the company has all that the company's other PCs had. */
export function hasHeardCompany(services: Needs): boolean {
  return otherPcs(services).every((id) => services.sync.links.hasHeard(id));
}

/**
 * What members did without a link counts on what the company had done by then: a to-do that the owner had removed on another PC
 * must not come back with it. So while links to the company's PCs come up, those are heard first.
 */
export async function hearCompanyFirst(services: Needs, { device }: SyncPeer): Promise<void> {
  const { db, numbers, sync } = services;
  if (!seatOf(db, device)?.personId || !keepsCompany(db, numbers.self()?.device ?? 0)) return;
  await Promise.all(otherPcs(services).map((id) => sync.links.heardSoon(id)));
}

function otherPcs({ db, numbers }: Needs): string[] {
  const self = numbers.self()?.device;
  return numbers.devices().flatMap(({ n, ref }) => (n !== self && keepsCompany(db, n) ? ref : []));
}
