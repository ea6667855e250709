import { serve } from '../../foundation/link/native/open-native-link.ts';
import type { UnitsStore } from './units-store.ts';

/** What the company's PC asks of a phone that it keeps up to date. */
export function serveReplica(units: UnitsStore): void {
  serve('sync.lists', () => ({ users: [], devices: [] }));
  serve('sync.have', () => units.have());
  serve('sync.units', (params) => units.take(params));
  serve('sync.seen', () => ({ ok: true }));
}
