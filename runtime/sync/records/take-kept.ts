import { applyUnits } from './apply-units.ts';
import type { SyncRecords } from './sync-records.ts';

/** Takes up what came before this version of the app knew its kind. What fails is tried again with the next device. */
export async function takeKept(records: SyncRecords): Promise<void> {
  const { newer, units } = records;
  for (const name of newer.names) {
    if (records.isNewer(name)) continue;
    for (const key of newer.keys(name)) {
      const [unit, kept] = [units.get(name, key), newer.kept(name, key)];
      const from = records.peer(kept?.from ?? '') ?? records.self();
      if (!from) return;
      const { v = '', at = 0, gone = true } = unit ?? {};
      const wires = kept && !gone ? [{ k: name, id: key, v, at, s: kept.state }] : [];
      const { failed } = await applyUnits(records, { units: wires }, from, { areOwn: true });
      if (!failed) newer.forget(name, key);
    }
  }
}
