import { mapped, type NumberMap } from '../../../../common/numbers/moved-id.ts';
import type { Database } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { Edits, FileVersion } from './file-version.ts';
import type { MirrorEntry } from './mirror-entries.ts';

/** What this PC knows of mirrored files, by the kinds of record that tell of them. */
export const mirrorNamespaces = { file: 'sync.files', home: 'sync.home' } as const;

/**
 * A version says by number which PC has changed the file how far. Under another's number an edit would pass for one that
 * this PC has seen, and go.
 */
export function renumberEdits(db: Database, devices: NumberMap): void {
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

function namesAny({ vv, by }: FileVersion, devices: NumberMap): boolean {
  return devices.has(by) || Object.keys(vv).some((pc) => devices.has(Number(pc)));
}

function movedVersion(version: FileVersion, devices: NumberMap): FileVersion {
  const vv: Edits = Object.fromEntries(
    Object.entries(version.vv).map(([pc, count]) => [mapped(devices, Number(pc)), count]),
  );
  return { ...version, vv, by: mapped(devices, version.by) };
}
