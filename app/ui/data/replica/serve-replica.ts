import { serve } from '../../foundation/link/native/open-native-link.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { UnitsStore } from './units-store.ts';

/** What the company's PC asks of a phone that it keeps up to date. */
export function serveReplica(units: UnitsStore): void {
  serve('sync.lists', () => ({ users: [], devices: [] }));
  serve('sync.have', () => sameCompany().then(() => units.have()));
  serve('sync.units', (params) => sameCompany().then(() => units.take(params)));
  serve('sync.seen', () => ({ ok: true }));
}

/** While the link opens, the page asks whose it is and which ids have moved, and may have to empty its storage. */
function sameCompany(): Promise<void> {
  if (rpc.isOpen) return Promise.resolve();
  return new Promise((resolve) => {
    const stop = rpc.onOpen(() => {
      stop();
      resolve();
    });
  });
}
