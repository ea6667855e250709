import { dropUndefined } from '../../../common/columns.ts';
import type { SyncLag } from '../../devices/status-lines.ts';
import type { Services } from '../../services.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import { claimFilter } from './claims.ts';
import { filterSources } from './read-wire.ts';
import { SyncSeen } from './sync-seen.ts';

/** How far each other device is behind this one. A browser keeps no records. */
export function syncLag({ db, numbers }: Pick<Services, 'db' | 'numbers'>): SyncLag[] {
  const self = numbers.self();
  if (!self) return [];
  const [seen, kv] = [new SyncSeen(db), new KvStore(db)];
  const own = seen.of(self.device);
  return numbers
    .devices()
    .filter(({ n, kind }) => n !== self.device && kind !== 'web')
    .map(({ n, name, user }) => {
      const theirs = seen.of(n);
      // It need not have what nobody tells it of.
      const told = Object.entries(filterSources(own, claimFilter({ db }, self, { device: n, user })));
      const behind = told.reduce((sum, [source, c]) => sum + Math.max(0, c - (theirs[source] ?? 0)), 0);
      const linkedAt = kv.get(keptByDevice.linkedAt, String(n));
      return dropUndefined<SyncLag>({ n, name, behind, linkedAt: typeof linkedAt === 'number' ? linkedAt : undefined });
    });
}
