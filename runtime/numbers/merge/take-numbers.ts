import type { NumbersLists } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { mapped, movedId, movesOf, type NumberMap, pcMoves } from '../number-maps.ts';
import { restampIds } from '../restamp/restamp-ids.ts';
import { deviceEntries } from '../stores/device-numbers.ts';
import { addListedDevice } from '../stores/listed-devices.ts';
import { renumberDevices, renumberUsers } from '../stores/renumber.ts';
import { addListedUser, userRows } from '../stores/user-rows.ts';
import { identifyDevices, identifyUsers, newTo } from './identities.ts';
import { mergeNumbers, type Numbered } from './merge-numbers.ts';
import type { NumberingResult } from './numbering-result.ts';

/** Merges a peer's lists into this PC's. The peer does the same with this PC's, and both end with the same lists. */
export function takeNumbers(db: Database, theirs: NumbersLists): NumberingResult {
  const mine = { users: userRows(db), devices: deviceEntries(db) };
  const users = merge(identifyUsers(mine, theirs), identifyUsers(theirs, mine));
  const devices = merge(identifyDevices(mine.devices), identifyDevices(theirs.devices));

  renumberUsers(db, users.myMoves);
  renumberDevices(db, devices.myMoves);
  // Before their entries come in: those are in their numbers and must not move with mine.
  const { restamped, ids } = restampIds(db, users.myMoves, pcMoves(devices.myMoves, mine.devices));

  const theirIdMoves = { users: users.theirMoves, devices: pcMoves(devices.theirMoves, theirs.devices) };
  const addedUsers = users.newcomers.filter((user) =>
    addListedUser(db, { ...user, n: mapped(users.theirMoves, user.n), ref: movedId(user.ref, theirIdMoves) }),
  );
  const addedDevices = devices.newcomers.filter((device) =>
    addListedDevice(db, {
      ...device,
      n: mapped(devices.theirMoves, device.n),
      user: mapped(users.theirMoves, device.user),
      addedBy: device.addedBy && mapped(devices.theirMoves, device.addedBy),
    }),
  );

  const added = { users: addedUsers.length, devices: addedDevices.length };
  return { users: [...users.myMoves], devices: [...devices.myMoves], added, restamped, ids };
}

function merge<Entry extends Numbered>(
  mine: Numbered[],
  theirs: Entry[],
): { myMoves: NumberMap; theirMoves: NumberMap; newcomers: Entry[] } {
  const merged = mergeNumbers(mine, theirs);
  const numberOf = ({ id, n }: Numbered) => merged.get(id) ?? n;
  return { myMoves: movesOf(mine, numberOf), theirMoves: movesOf(theirs, numberOf), newcomers: newTo(mine, theirs) };
}
