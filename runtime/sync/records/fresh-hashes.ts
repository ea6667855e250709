import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { staleHash } from '../../storage/sync-units/sync-units.ts';
import type { OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import type { SyncRecords } from './sync-records.ts';

const notRenewed = 'sync hash not renewed';
const sliceMs = 15;
const keysAtOnce = 500;

/** Hashes spare two PCs that hold nearly the same to exchange it all. Of kinds with very many they are taken then. */
export function isHashedLater(kind: SyncKind): boolean {
  return !kind.isOutside && kind.writeNew !== undefined;
}

/** In pauses: every record may have to be read. */
export async function freshenHashes(records: SyncRecords, kinds: readonly SyncKind[]): Promise<void> {
  for (const kind of kinds) {
    for (let keys = staleKeys(records, kind.name, ''); keys.length > 0; ) {
      const last = keys.at(-1) as string;
      if (kind.isOutside) for (const key of keys) await freshenOutside(records, kind, key);
      else while (keys.length > 0) await freshenSlice(records, kind, keys);
      if (!records.services.db.isOpen) return;
      keys = staleKeys(records, kind.name, last);
    }
  }
}

function staleKeys({ services }: SyncRecords, kind: string, after: string): string[] {
  const sql = 'SELECT key FROM sync_units WHERE kind = ? AND key > ? AND h = ? ORDER BY key LIMIT +?';
  return services.db.all(sql, [kind, after, staleHash, keysAtOnce]).map(({ key }) => String(key));
}

async function freshenSlice(records: SyncRecords, kind: RecordKind, keys: string[]): Promise<void> {
  const until = performance.now() + sliceMs;
  records.settle();
  records.services.db.tx(() => {
    while (keys.length > 0 && performance.now() < until) {
      const key = keys.shift() as string;
      const step = () => freshen(records, kind.name, key, hashOf(records, kind, kind.read(key)));
      guarded(records.services.log, notRenewed, step, { kind: kind.name, key });
    }
  });
  await nextRound();
}

async function freshenOutside(records: SyncRecords, kind: OutsideKind, key: string): Promise<void> {
  const step = async () => freshen(records, kind.name, key, hashOf(records, kind, await kind.read(key)));
  const about = { kind: kind.name, key };
  await guardedAsync(records.services.log, notRenewed, () => records.outside.run(kind, key, step), about);
}

function hashOf(records: SyncRecords, kind: RecordKind | OutsideKind, state: ReturnType<RecordKind['read']>): string {
  return state ? records.hash(kind, state) : '';
}

function freshen({ units }: SyncRecords, kind: string, key: string, h: string): void {
  const unit = units.get(kind, key);
  if (unit?.h === staleHash) units.put(kind, key, { ...unit, h });
}
