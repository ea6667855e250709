import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';

/**
 * The member's device holds a later version of its own, made of words that stand here already or that it may not write.
 * So the record goes out anew, above that one.
 */
export function answerMember(
  { db, sync: { records } }: Pick<Services, 'db' | 'sync'>,
  { k, id }: Pick<SyncUnitWire, 'k' | 'id'>,
  at: number,
): void {
  db.afterCommit(() => {
    records.settle();
    const unit = records.units.get(k, id);
    if (!unit || unit.at > at) return;
    records.onVersion(db.tx(() => records.stamp({ ...unit, at: at + 1 })));
  });
}
