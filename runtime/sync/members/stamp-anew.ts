import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';

/**
 * Sends the record as it stands here once more, above every version up to that time: a device holds one that does not count,
 * or was told that the record is gone.
 */
export function stampAnew(
  { db, sync: { records } }: Pick<Services, 'db' | 'sync'>,
  { k, id }: Pick<SyncUnitWire, 'k' | 'id'>,
  above: number,
): void {
  db.afterCommit(() => {
    records.settle();
    const unit = records.units.get(k, id);
    if (unit && unit.at <= above) db.tx(() => records.stamp({ ...unit, at: above + 1 }));
  });
}
