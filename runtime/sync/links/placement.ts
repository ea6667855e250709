import { humanId } from '../../../common/ids.ts';
import { asObject, isPlainObject } from '../../../common/json.ts';
import type { OwnNumbers } from '../../../common/records/numbers.ts';
import { isCeo, liveDevice } from '../../devices/company/company-rights.ts';
import type { PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Services } from '../../services.ts';
import { readLists } from './read-lists.ts';

type Needs = Pick<Services, 'numbers' | 'pcs'>;

/** The lists of a company, and which place in them a PC has that still counts by itself. */
export interface Placement extends PeerLists {
  me: OwnNumbers;
}

/** A PC that joined somebody's company, yet kept the numbering in which its own person is the owner. */
export function awaitsPlace({ numbers, pcs }: Needs): boolean {
  const self = numbers.self();
  const joined = pcs.store
    .list({ includeRevoked: true, kinds: ['pc'] })
    .some(({ joinedAs }) => joinedAs === 'employee');
  return joined && self !== undefined && numbers.user(self.user)?.ref === humanId;
}

/** The place in our lists of a PC whose own lists have its person as their owner. */
export function placeInOurLists(services: Needs, callerId: string, theirs: PeerLists): OwnNumbers | undefined {
  const { numbers, pcs } = services;
  const key = pcs.store.get(callerId)?.publicKey;
  const listed = theirs.devices.find((device) => key && device.key === key);
  const [self, device] = [numbers.self(), key ? liveDevice(numbers, key) : undefined];
  if (!listed || !self || !device || awaitsPlace(services)) return undefined;
  const isOwner = theirs.users.some(({ n, ref }) => n === listed.user && ref === humanId);
  const person = numbers.user(device.user);
  const mayPlace = isCeo(numbers.user(self.user)) || self.user === device.user;
  return isOwner && mayPlace && person && person.ref !== humanId ? { user: device.user, device: device.n } : undefined;
}

export function readPlacement(answer: unknown): Placement | undefined {
  const { me, users, devices } = asObject(answer);
  if (!isPlainObject(me) || !Array.isArray(users) || !Array.isArray(devices)) return undefined;
  const { user, device } = me;
  if (!Number.isSafeInteger(user) || !Number.isSafeInteger(device)) return undefined;
  return { ...readLists(answer), me: { user: Number(user), device: Number(device) } };
}

/** Only the company that this PC joined, or another PC of its own person, says which numbers it has. */
export function mayPlaceThis({ numbers, pcs }: Needs, placerId: string, { me, users, devices }: Placement): boolean {
  const [self, own, placer] = [numbers.self(), pcs.self(), pcs.store.get(placerId)];
  if (!self || placer?.kind !== 'pc' || !placer.publicKey || numbers.user(self.user)?.ref !== humanId) return false;
  const listed = devices.find(({ key }) => key === placer.publicKey);
  const place = devices.find(({ n }) => n === me.device);
  const isListed = listed !== undefined && users.some(({ n }) => n === listed.user);
  const isMine = place?.user === me.user && (!place.key || !own?.publicKey || place.key === own.publicKey);
  const isOwnPerson = numbers.deviceByKey(placer.publicKey)?.user === self.user;
  return isListed && isMine && (placer.joinedAs === 'employee' || isOwnPerson);
}
