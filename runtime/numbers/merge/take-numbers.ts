import { isDeepStrictEqual } from 'node:util';
import { dropUndefined, numberOrUndefined } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { mapped, movedId, type NumberMap } from '../../../common/numbers/moved-id.ts';
import type { DeviceEntry, NumberedList, NumbersLists, UserEntry } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { deviceEntries } from '../../storage/numbers/device-numbers.ts';
import { addListedDevice, rowOfListedDevice, updateListedDevice } from '../../storage/numbers/listed-devices.ts';
import { renumberDevices, renumberUsers } from '../../storage/numbers/renumber.ts';
import { addListedUser, userRows, writeUserFacts } from '../../storage/numbers/user-rows.ts';
import { movesOf, pcMoves } from '../number-maps.ts';
import { restampIds } from '../restamp/restamp-ids.ts';
import { identifyDevices, identifyUsers, newTo } from './identities.ts';
import { followNumbers, mergeNumbers, type Numbered } from './merge-numbers.ts';
import type { NumberingResult } from './numbering-result.ts';

interface Lists {
  users: { n: number; ref: string }[];
  devices: NumbersLists['devices'];
}

/**
 * Merges a peer's lists into this PC's. The peer does the same with this PC's, and both end with the same lists. A PC that
 * `follows` takes them as they stand, and the peer keeps its own.
 */
export function takeNumbers(
  db: Database,
  theirs: NumbersLists,
  { mayMoveIds, follows = false }: { mayMoveIds: boolean; follows?: boolean },
): NumberingResult {
  const mine = { users: userRows(db), devices: deviceEntries(db) };
  refuseOtherHuman(db, mine, theirs);
  const merge = follows ? followNumbers : mergeNumbers;
  const users = match(identifyUsers(mine, theirs), identifyUsers(theirs, mine), merge);
  const [myDevices, theirDevices] = [mine.devices, theirs.devices];
  const devices = match(identifyDevices(myDevices, theirDevices), identifyDevices(theirDevices, myDevices), merge);

  renumberUsers(db, users.myMoves);
  renumberDevices(db, devices.myMoves);
  // Before their entries come in: those are in their numbers and must not move with mine.
  const { restamped, ids } = restampIds(db, users.myMoves, pcMoves(devices.myMoves, mine.devices), mayMoveIds);

  const theirIdMoves = { users: users.theirMoves, devices: pcMoves(devices.theirMoves, theirs.devices) };
  const newUsers = users.newcomers
    .map((user) => ({ ...user, n: mapped(users.theirMoves, user.n), ref: movedId(user.ref, theirIdMoves) }))
    .filter((user) => addListedUser(db, user));
  const newDevices = devices.newcomers
    .map((device) => ({
      ...device,
      n: mapped(devices.theirMoves, device.n),
      user: mapped(users.theirMoves, device.user),
      addedBy: device.addedBy && mapped(devices.theirMoves, device.addedBy),
    }))
    .filter((device) => addListedDevice(db, device));

  const copiedUsers = [...newUsers, ...(follows ? copyUsers(db, theirs) : [])];
  const copiedDevices = [...newDevices, ...(follows ? copyDevices(db, theirs) : [])];
  markAsCopies(db, 'users', copiedUsers);
  markAsCopies(db, 'devices', copiedDevices);
  const added = { users: newUsers.length, devices: newDevices.map(({ ref }) => ref) };
  const copied = follows && { users: copiedUsers.map(({ n }) => n), devices: copiedDevices.map(({ n }) => n) };
  return { users: [...users.myMoves], devices: [...devices.myMoves], added, ...(copied && { copied }), restamped, ids };
}

/** Where the numbers are merged, but the company alone says who its people are. Gives the numbers of those who changed. */
export function copyPeople(db: Database, theirs: NumbersLists): number[] {
  return db.tx(() => {
    const changed = copyUsers(db, { ...theirs, users: theirs.users.filter(({ kind }) => kind === 'human') });
    markAsCopies(db, 'users', changed);
    return changed.map(({ n }) => n);
  });
}

/**
 * Takes over what the company says of its people, and gives those of whom it says something else. Who was removed stays so,
 * until they come back with another device: a PC that has yet to hear of the removal still lists those of before.
 */
function copyUsers(db: Database, { users, devices }: NumbersLists): Pick<UserEntry, 'n'>[] {
  const known = new Map(userRows(db).map((row) => [row.ref, row]));
  const gone = new Set(deviceEntries(db).flatMap(({ key, removedAt }) => (removedAt === undefined ? [] : key)));
  const isBack = (n: number) =>
    devices.some((one) => one.user === n && one.removedAt === undefined && !gone.has(one.key));
  return users.flatMap((entry) => {
    const { n = entry.n, facts } = known.get(entry.ref) ?? {};
    const status = facts?.status === 'removed' && !isBack(entry.n) ? facts.status : entry.status;
    return writeUserFacts(db, entry.ref, { ...entry, status }) ? { n } : [];
  });
}

/** The same of its devices, but for who let them in. How this one is called it says itself. */
function copyDevices(db: Database, { devices }: NumbersLists): DeviceEntry[] {
  const known = new Map(deviceEntries(db).map((device) => [device.n, device]));
  return devices.filter((told) => {
    const row = rowOfListedDevice(db, told);
    const device = { ...told, addedBy: numberOrUndefined(row?.added_by) };
    if (!row || row.self === 1 || isDeepStrictEqual(known.get(device.n), dropUndefined(device))) return false;
    updateListedDevice(db, row.id, device);
    return true;
  });
}

/** What was copied is no edit: others may have changed it since, so it counts as older than any change. */
function markAsCopies(db: Database, list: NumberedList, entries: readonly { n: number }[]): void {
  for (const { n } of entries) db.run('UPDATE sync_marks SET at = 1 WHERE kind = ? AND key = ?', [list, String(n)]);
}

/** Until a colleague's PC is placed in the company, "human" there is the colleague: merged, the two would be one. */
function refuseOtherHuman(db: Database, mine: Lists, theirs: Lists): void {
  const self = new DeviceStore(db).self();
  const ownedByHuman = ({ users, devices }: Lists) => {
    const owner = devices.find(({ ref, key }) => ref === self?.id || (key && key === self?.publicKey))?.user;
    return owner && users.find(({ n }) => n === owner)?.ref === humanId;
  };
  const [here, there] = [ownedByHuman(mine), ownedByHuman(theirs)];
  if (here !== undefined && there !== undefined && here !== there)
    throw new Error('One of these PCs has yet to be placed in the other’s company.');
}

function match<Entry extends Numbered>(
  mine: Numbered[],
  theirs: Entry[],
  merge: typeof mergeNumbers,
): { myMoves: NumberMap; theirMoves: NumberMap; newcomers: Entry[] } {
  const merged = merge(mine, theirs);
  const numberOf = ({ id, n }: Numbered) => merged.get(id) ?? n;
  return { myMoves: movesOf(mine, numberOf), theirMoves: movesOf(theirs, numberOf), newcomers: newTo(mine, theirs) };
}
