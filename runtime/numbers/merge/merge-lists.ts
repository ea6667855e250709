import type { NumberMap } from '../../../common/numbers/moved-id.ts';
import type { NumbersLists, OwnNumbers } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { deviceEntries } from '../../storage/numbers/device-numbers.ts';
import { addListedDevice, placeDevice } from '../../storage/numbers/listed-devices.ts';
import { renumberDevices, renumberUsers } from '../../storage/numbers/renumber.ts';
import { addListedUser, userRows, writeUserFacts } from '../../storage/numbers/user-rows.ts';
import { renumberVersions } from '../../sync/records/renumber-versions.ts';
import { movesOf, pcMoves } from '../number-maps.ts';
import { noteMovedIds } from '../restamp/follow-moved-ids.ts';
import { restampIds } from '../restamp/restamp-ids.ts';
import { identifyDevices, identifyUsers, newTo } from './identities.ts';
import type { Numbered } from './merge-numbers.ts';
import type { NumberingResult } from './numbering-result.ts';
import { takeNumbers } from './take-numbers.ts';

/** Plain data, so that another thread can do the work. */
export interface ListsMerge {
  lists: NumbersLists;
  /** This PC's place in the company whose numbering it takes over. */
  me?: OwnNumbers;
  /** Theirs stand as they are, and whoever is known here alone makes way. */
  follows?: boolean;
  hasVersions: boolean;
  at: number;
}

/** All that a merge changes in the database, in one transaction. */
export function mergeLists(
  db: Database,
  { lists, me, follows, hasVersions, at }: ListsMerge,
  mayMoveIds: boolean,
): NumberingResult {
  return db.tx(() => {
    const result = me ? joinNumbers(db, lists, me, mayMoveIds) : takeNumbers(db, lists, { mayMoveIds, follows });
    if (hasVersions) renumberVersions(db, result);
    noteMovedIds(db, result.ids, at);
    return result;
  });
}

/** Adopts a company's numbering, in which this PC is `me`. Whoever the company does not know is numbered after it. */
function joinNumbers(db: Database, theirs: NumbersLists, me: OwnNumbers, mayMoveIds: boolean): NumberingResult {
  const self = new DeviceStore(db).self();
  if (!self) throw new Error('This device has no row of its own yet.');
  const listedSelf = theirs.devices.find(({ ref, key }) => ref === self.id || key === self.publicKey);
  const mine = { users: userRows(db), devices: deviceEntries(db) };

  const ownUser = theirs.users.filter(({ n }) => n === me.user).map(({ ref }) => ({ n: self.user ?? me.user, ref }));
  const users = adopt(identifyUsers(mine, theirs, ownUser), identifyUsers(theirs, mine), me.user);
  const myDevices = identifyDevices(mine.devices, theirs.devices);
  const theirDevices = identifyDevices(theirs.devices, mine.devices).filter(({ n }) => n !== listedSelf?.n);
  const devices = adopt(
    myDevices.filter(({ ref }) => ref !== self.id),
    theirDevices,
    Math.max(me.device, listedSelf?.n ?? 0),
  );
  if (self.n !== undefined && self.n !== me.device) devices.set(self.n, me.device);

  // The row "human" now is the company's owner, but what this PC's person owned goes to that person's number.
  const owners = new Map(users);
  if (self.user === me.user) owners.delete(me.user);
  else if (self.user !== undefined) owners.set(self.user, me.user);

  renumberUsers(db, users, owners);
  renumberDevices(db, devices);
  placeDevice(db, self.id, { n: me.device, user: me.user, addedBy: listedSelf?.addedBy, addedAt: listedSelf?.addedAt });
  // Before their entries come in: those are in the company's numbers already.
  const { restamped, ids } = restampIds(db, owners, pcMoves(devices, mine.devices), mayMoveIds);

  const added = {
    users: theirs.users.filter((user) => addListedUser(db, user)).length,
    devices: newTo(myDevices, theirDevices).flatMap((device) => (addListedDevice(db, device) ? device.ref : [])),
  };
  for (const user of theirs.users) writeUserFacts(db, user.ref, user);
  return { users: [...users], owners: [...owners], devices: [...devices], added, restamped, ids };
}

function adopt(mine: Numbered[], theirs: Numbered[], reserved: number): NumberMap {
  let top = Math.max(reserved, ...theirs.map(({ n }) => n));
  return movesOf(mine, ({ id }) => theirs.find((entry) => entry.id === id)?.n ?? ++top);
}
