import { mapped, type NumberMap } from '../../../common/numbers/moved-id.ts';
import type { NumberingResult } from '../../numbers/merge/numbering-result.ts';
import type { Database } from '../../storage/database.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { renumberEdits } from '../files/mirror/renumber-edits.ts';
import { OtherVersions } from './other-versions.ts';
import { deviceNumberOf, userNumberOf } from './read-wire.ts';
import { SyncSeen } from './sync-seen.ts';

/** Lets stamps, claims and what is kept for each device follow the numbers in them. The ids in keys have moved before. */
export function renumberVersions(db: Database, { users, devices, owners, ids }: NumberingResult): void {
  if (users.length + devices.length + ids.length + (owners?.length ?? 0) === 0) return;
  // What was still to be stamped was so before: these are changes that every PC makes by itself.
  db.run('DELETE FROM sync_marks');
  const [userMoves, deviceMoves, ownerMoves] = [new Map(users), new Map(devices), new Map(owners ?? users)];
  const moved = (source: string) =>
    `${mapped(ownerMoves, userNumberOf(source))}.${mapped(deviceMoves, deviceNumberOf(source))}`;

  const sources = db.all<{ src: string }>('SELECT DISTINCT src FROM sync_units').map(({ src }) => [src, moved(src)]);
  const moves = JSON.stringify(Object.fromEntries(sources.filter(([from, to]) => from !== to)));
  db.run(
    `WITH moves AS (SELECT key, value FROM json_each(:moves))
     UPDATE sync_units SET src = moves.value, v = moves.value || '.' || c FROM moves WHERE src = moves.key`,
    { moves },
  );
  if (owners) db.run("DELETE FROM sync_units WHERE kind IN ('users', 'devices')");
  else {
    renameKeys(db, 'users', userMoves);
    renameKeys(db, 'devices', deviceMoves);
  }
  new SyncUnits(db).stale(ids.length > 0 ? undefined : ['users', 'devices', 'file', 'home']);
  new OtherVersions(db).renumber(moved);

  const seen = new SyncSeen(db);
  const claims = db.all<{ device: number; src: string; c: number }>('DELETE FROM sync_seen RETURNING device, src, c');
  for (const { device, src, c } of claims) seen.raise(mapped(deviceMoves, device), { [moved(src)]: c });

  if (deviceMoves.size === 0) return;
  for (const namespace of Object.values(keptByDevice)) renameKept(db, namespace, deviceMoves);
  renumberEdits(db, deviceMoves);
}

/** What is kept for each device has its number in front. */
function renameKept(db: Database, namespace: string, moves: NumberMap): void {
  const kept = db.all<{ key: string; value: string; updated_at: number }>(
    'DELETE FROM kv WHERE ns = ? RETURNING key, value, updated_at',
    [namespace],
  );
  for (const { key, value, updated_at } of kept) {
    const to = key.replace(/^\d+/, (device) => String(mapped(moves, Number(device))));
    db.run('INSERT OR REPLACE INTO kv VALUES (?, ?, ?, ?)', [namespace, to, value, updated_at]);
  }
}

/** In two steps, so that two numbers may swap. */
function renameKeys(db: Database, kind: string, moves: ReadonlyMap<number, number>): void {
  for (const [from, to] of moves)
    db.run('UPDATE sync_units SET key = ? WHERE kind = ? AND key = ?', [`-${to}`, kind, String(from)]);
  db.run("UPDATE OR REPLACE sync_units SET key = substr(key, 2) WHERE kind = ? AND key GLOB '-*'", [kind]);
}
