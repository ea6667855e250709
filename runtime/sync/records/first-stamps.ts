import { batchesOf } from '../../../common/batches.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { marksNewRecords } from '../../storage/sync-units/mark-changes.ts';
import { staleHash } from '../../storage/sync-units/sync-units.ts';
import type { OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import type { SyncRecords } from './sync-records.ts';

const keysAtOnce = 2000;
const filesAtOnce = 50;
const sliceMs = 15;
const notStamped = 'sync units not stamped';

/** First stamps for records of the database that have none, kind after kind. */
export async function stampRecords(records: SyncRecords): Promise<void> {
  const { db, log } = records.services;
  for (const kind of records.kinds) {
    // Once all have one, a new record gets its own by its mark. Looking for others would take long in an old company.
    if (kind.isOutside || records.fullyStamped.has(kind.name)) continue;
    const stamp = async () => {
      const { epoch } = records;
      await stampKind(records, kind);
      // Numbers that moved meanwhile have given other keys to those that were still to come.
      if (marksNewRecords(db, kind.name) && records.epoch === epoch) records.fullyStamped.add(kind.name);
    };
    await guardedAsync(log, notStamped, stamp, { kind: kind.name });
  }
}

async function stampKind(records: SyncRecords, kind: RecordKind): Promise<void> {
  let keys: string[] = [];
  const stampThose = async () => {
    const missing = records.units.missing(kind.name, keys);
    keys = [];
    while (missing.length > 0) {
      stampSlice(records, kind, missing);
      await nextRound();
    }
  };
  for (const key of kind.keys()) {
    if (keys.push(key) < keysAtOnce) continue;
    await stampThose();
    await nextRound();
  }
  await stampThose();
}

/** Takes as many of the keys as other calls can wait for. */
function stampSlice(records: SyncRecords, kind: RecordKind, keys: string[]): void {
  const { db } = records.services;
  if (!records.self()) {
    keys.splice(0);
    return;
  }
  // What is new or has changed since gets the time of its change.
  records.settle();
  db.tx(() => {
    const entries: [string, string][] = [];
    const until = performance.now() + sliceMs;
    while (keys.length > 0 && performance.now() < until) {
      const key = keys.shift() as string;
      if (kind.isPlain) {
        if (kind.has(key)) entries.push([key, staleHash]);
        continue;
      }
      const state = kind.read(key);
      if (state) entries.push([key, records.hash(kind, state)]);
    }
    stampTogether(records, kind, entries);
  });
}

/**
 * Within a transaction. One that was changed meanwhile has its stamp already: that is the version the links must send. `at`:
 * when they were changed; 0 for what is from before the PCs knew each other.
 */
export function stampTogether(
  records: SyncRecords,
  kind: SyncKind,
  entries: readonly [key: string, h: string][],
  at = 0,
): void {
  const { db, numbers } = records.services;
  const self = records.self();
  if (!self || entries.length === 0) return;
  const [source, base] = [`${self.user}.${self.device}`, numbers.counter()];
  const last = `${source}.${base + entries.length}`;
  numbers.atLeast(last);
  const stamped = records.units.putExisting(kind.name, entries, { source, base, at });
  records.stamps.hold(last);
  db.afterCommit(() => {
    for (const unit of stamped) records.onVersion(unit);
  });
}

/** Stamps what lies outside the database and has no unit yet. */
export async function stampOutside(records: SyncRecords, refresh: boolean): Promise<void> {
  for (const kind of records.kinds) {
    if (!kind.isOutside) continue;
    // It may take long enough for the data file to be closed meanwhile.
    const stamp = async () => records.self() && stampOutsideKind(records, kind, refresh);
    await guardedAsync(records.services.log, notStamped, stamp, { kind: kind.name });
  }
}

async function stampOutsideKind(records: SyncRecords, kind: OutsideKind, refresh: boolean): Promise<void> {
  const { db } = records.services;
  const known = (name: string, key: string) => records.units.get(name, key) !== undefined;
  if (refresh) await kind.refresh?.((name, key, gone) => known(name, key) && records.changed(name, key, gone));
  let until = performance.now() + sliceMs;
  for (const keys of batchesOf(records.units.missing(kind.name, await kind.keys()), filesAtOnce)) {
    for (const key of stampNow(records, kind, keys))
      await records.outside.run(kind, key, async () => {
        const state = await kind.read(key);
        if (!state || known(kind.name, key) || !records.self()) return;
        records.stamp({ kind: kind.name, key, at: 0, gone: false, h: records.hash(kind, state) });
      });
    if (performance.now() < until) continue;
    await nextRound();
    if (!db.isOpen) return;
    until = performance.now() + sliceMs;
  }
}

/** Gives those that have to be waited for. */
function stampNow(records: SyncRecords, kind: OutsideKind, keys: readonly string[]): readonly string[] {
  if (!kind.readNow) return keys;
  const free = keys.filter((key) => records.outside.isFree(kind, key));
  records.services.db.tx(() => {
    const entries = records.units.missing(kind.name, free).flatMap((key): [string, string][] => {
      const state = kind.readNow?.(key);
      return state ? [[key, records.hash(kind, state)]] : [];
    });
    stampTogether(records, kind, entries);
  });
  return keys.filter((key) => !free.includes(key));
}
