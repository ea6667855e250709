import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { SyncGates } from './sync-gates.ts';
import type { SyncPeer } from './sync-peer.ts';

/** The PCs of one person share everything. What others may have is not decided yet, so they get nothing. */
export function ownPcsGates({ sync, numbers }: Pick<Services, 'sync' | 'numbers'>): SyncGates {
  const check = ({ user, device }: SyncPeer) => {
    if (user !== sync.records.self()?.user || numbers.device(device)?.kind !== 'pc') refuseNotBuilt('sync.gates');
  };
  return {
    outgoing(unit, to) {
      check(to);
      return unit;
    },
    incoming(wire, from) {
      check(from);
      return { wire };
    },
    sent() {},
  };
}
