import { dropUndefined } from '../../../common/columns.ts';
import type { SecurityChange } from '../../../common/records/security-change.ts';
import type { KvStore } from '../../storage/kv-store.ts';

const maxEntries = 50;
const maxValue = 600;

/** Newest first. */
export function securityChanges(kv: KvStore): SecurityChange[] {
  const stored = kv.get('security', 'changes');
  return Array.isArray(stored) ? stored : [];
}

export function appendSecurityChanges(kv: KvStore, changes: SecurityChange[]): void {
  if (changes.length === 0) return;
  const stored = securityChanges(kv);
  const all = [...changes.toReversed().map(shortened), ...stored];
  const evicted =
    (stored.find((entry) => entry.evictedTotal)?.evictedTotal ?? 0) + Math.max(0, all.length - maxEntries);
  const kept = all
    .slice(0, maxEntries)
    .map((entry, index) => dropUndefined({ ...entry, evictedTotal: index === 0 && evicted > 0 ? evicted : undefined }));
  kv.set('security', 'changes', kept, Math.max(...changes.map(({ at }) => at)));
}

function shortened(change: SecurityChange): SecurityChange {
  const { from, to } = change;
  return {
    ...change,
    ...(from.length > maxValue && { from: `${from.slice(0, maxValue)}…`, fromLength: from.length }),
    ...(to.length > maxValue && { to: `${to.slice(0, maxValue)}…`, toLength: to.length }),
  };
}
