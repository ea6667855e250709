import type { NumberMap } from '../../../common/numbers/moved-id.ts';
import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { pcMoves } from '../number-maps.ts';
import { restampIds } from '../restamp/restamp-ids.ts';
import { deviceEntries, deviceRowBy, highestDeviceNumber } from '../stores/device-numbers.ts';
import { addListedDevice, rowOfListedDevice, updateListedDevice } from '../stores/listed-devices.ts';
import { renumberDevices, renumberUsers } from '../stores/renumber.ts';
import { addListedUser, highestUserNumber, userNumberOf, userRow, writeUserFacts } from '../stores/user-rows.ts';
import type { NumberingResult } from './numbering-result.ts';

// A synced entry always gets its number: whoever else holds it here moves to a free one.

export function putUser(db: Database, entry: UserEntry, mayMoveIds: boolean): NumberingResult {
  const moves = movesFor(
    entry.n,
    userNumberOf(db, entry.ref),
    userRow(db, entry.n) !== undefined,
    highestUserNumber(db),
  );
  renumberUsers(db, moves);
  const { restamped, ids } = restampIds(db, moves, new Map(), mayMoveIds);
  const added = addListedUser(db, entry);
  writeUserFacts(db, entry.ref, entry);
  return { users: [...moves], devices: [], added: { users: Number(added), devices: 0 }, restamped, ids };
}

export function putDevice(db: Database, entry: DeviceEntry, mayMoveIds: boolean): NumberingResult {
  const row = rowOfListedDevice(db, entry);
  const held = deviceRowBy(db, 'n', entry.n) !== undefined;
  const moves = movesFor(entry.n, row?.n ?? undefined, held, highestDeviceNumber(db));
  const idMoves = pcMoves(moves, deviceEntries(db));
  renumberDevices(db, moves);
  if (row) updateListedDevice(db, row.id, entry);
  const added = !row && addListedDevice(db, entry);
  const { restamped, ids } = restampIds(db, new Map(), idMoves, mayMoveIds);
  return { users: [], devices: [...moves], added: { users: 0, devices: Number(added) }, restamped, ids };
}

function movesFor(wanted: number, current: number | undefined, held: boolean, highest: number): NumberMap {
  const moves: NumberMap = new Map();
  if (current === wanted) return moves;
  if (held) moves.set(wanted, highest + 1);
  if (current !== undefined) moves.set(current, wanted);
  return moves;
}
