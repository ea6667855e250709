import { humanId } from '../../../common/ids.ts';
import { mapped, movedId, type NumberMap } from '../../../common/numbers/moved-id.ts';
import type { NumbersLists } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { movesOf, pcMoves } from '../number-maps.ts';
import { restampIds } from '../restamp/restamp-ids.ts';
import { deviceEntries } from '../stores/device-numbers.ts';
import { addListedDevice } from '../stores/listed-devices.ts';
import { renumberDevices, renumberUsers } from '../stores/renumber.ts';
import { addListedUser, userRows } from '../stores/user-rows.ts';
import { identifyDevices, identifyUsers, newTo } from './identities.ts';
import { mergeNumbers, type Numbered } from './merge-numbers.ts';
import type { NumberingResult } from './numbering-result.ts';

interface Lists {
  users: { n: number; ref: string }[];
  devices: NumbersLists['devices'];
}

/** Merges a peer's lists into this PC's. The peer does the same with this PC's, and both end with the same lists. */
export function takeNumbers(db: Database, theirs: NumbersLists, mayMoveIds: boolean): NumberingResult {
  const mine = { users: userRows(db), devices: deviceEntries(db) };
  refuseOtherHuman(db, mine, theirs);
  const users = merge(identifyUsers(mine, theirs), identifyUsers(theirs, mine));
  const devices = merge(identifyDevices(mine.devices, theirs.devices), identifyDevices(theirs.devices, mine.devices));

  renumberUsers(db, users.myMoves);
  renumberDevices(db, devices.myMoves);
  // Before their entries come in: those are in their numbers and must not move with mine.
  const { restamped, ids } = restampIds(db, users.myMoves, pcMoves(devices.myMoves, mine.devices), mayMoveIds);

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

function merge<Entry extends Numbered>(
  mine: Numbered[],
  theirs: Entry[],
): { myMoves: NumberMap; theirMoves: NumberMap; newcomers: Entry[] } {
  const merged = mergeNumbers(mine, theirs);
  const numberOf = ({ id, n }: Numbered) => merged.get(id) ?? n;
  return { myMoves: movesOf(mine, numberOf), theirMoves: movesOf(theirs, numberOf), newcomers: newTo(mine, theirs) };
}
