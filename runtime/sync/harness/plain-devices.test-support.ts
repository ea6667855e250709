import { completeDevice, type PeerDevice } from '../../numbers/merge/peer-lists.ts';
import { putDevice } from '../../numbers/merge/put-entry.ts';
import type { Database } from '../../storage/database.ts';
import { deviceEntries, deviceEntryBy } from '../../storage/numbers/device-numbers.ts';
import type { RecordKind } from '../kinds/sync-kind.ts';

/** The list of devices, each entry under its number: linked PCs hear of a new one before any record names it. */
export function plainDevices(db: Database): RecordKind {
  const read = (n: string) => {
    const entry = deviceEntryBy(db, 'n', Number(n));
    return entry && { ...entry };
  };
  return {
    name: 'devices',
    keys: () => deviceEntries(db).map(({ n }) => String(n)),
    read,
    compared: ({ ref }) => ({ ref }),
    has: (n) => read(n) !== undefined,
    write(_, entry) {
      putDevice(db, completeDevice(entry as unknown as PeerDevice));
      return undefined;
    },
    drop: () => {},
    emit: () => {},
  };
}
