import { mapped, type NumberMap } from '../../../../common/numbers/moved-id.ts';
import type { Database, SqlValue } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { Edits, FileVersion } from './file-version.ts';
import type { MirrorEntry } from './mirror-entries.ts';

/** What this PC knows of mirrored files, by the kinds of record that tell of them. */
export const mirrorNamespaces = { file: 'sync.files', home: 'sync.home' } as const;
/** Why PCs don't mirror a home project, as it was said and as the agent has read it. */
export const wordNamespaces = ['sync.home.word', 'sync.home.told'] as const;

/**
 * A version says by number which PC has changed the file how far. Under another's number an edit would pass for one that
 * this PC has seen, and go.
 */
export function renumberEdits(db: Database, devices: NumberMap): void {
  renumberWords(db, devices);
  const kv = new KvStore(db);
  const moved = (version: FileVersion | undefined) => version && movedVersion(version, devices);
  for (const namespace of Object.values(mirrorNamespaces)) {
    for (const { key, value: entry, updatedAt } of kv.list<MirrorEntry>(namespace)) {
      const versions = [entry?.here, entry?.waits];
      if (!entry || !versions.some((version) => version && namesAny(version, devices))) continue;
      kv.set(namespace, key, { ...entry, here: moved(entry.here), waits: moved(entry.waits) }, updatedAt);
    }
  }
}

/** What a PC says of a home project has its number behind the agent's id. */
function renumberWords(db: Database, devices: NumberMap): void {
  const renamed = (key: unknown) =>
    String(key).replace(/(?<=^[^:]+@)\d+$/, (pc) => String(mapped(devices, Number(pc))));
  const units = "kind = 'home' AND key GLOB '*@[1-9]*' AND instr(key, ':') = 0";
  for (const unit of db.all(`DELETE FROM sync_units WHERE ${units} RETURNING *`)) {
    const cells = Object.values({ ...unit, key: renamed(unit.key) }) as SqlValue[];
    db.run(`INSERT OR REPLACE INTO sync_units VALUES (${cells.map(() => '?')})`, cells);
  }
  for (const row of db.all('DELETE FROM kv WHERE ns IN (?, ?) RETURNING ns, key, value, updated_at', wordNamespaces))
    db.run('INSERT OR REPLACE INTO kv VALUES (?, ?, ?, ?)', [
      row.ns,
      renamed(row.key),
      row.value,
      row.updated_at,
    ] as SqlValue[]);
}

function namesAny({ vv, by, seenHere }: FileVersion, devices: NumberMap): boolean {
  return devices.has(by) || Object.keys({ ...vv, ...seenHere }).some((pc) => devices.has(Number(pc)));
}

function movedVersion(version: FileVersion, devices: NumberMap): FileVersion {
  const moved = (edits: Edits): Edits =>
    Object.fromEntries(Object.entries(edits).map(([pc, count]) => [mapped(devices, Number(pc)), count]));
  const { vv, by, seenHere } = version;
  return { ...version, vv: moved(vv), by: mapped(devices, by), ...(seenHere && { seenHere: moved(seenHere) }) };
}
