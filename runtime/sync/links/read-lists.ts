import { eachField } from '../../../common/columns.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { PeerDevice, PeerLists, PeerUser } from '../../numbers/merge/peer-lists.ts';

const maxListed = 20_000;
const maxNameChars = 80;
const maxRefChars = 128;
const maxNumber = 999_999_999;
const statuses = ['active', 'archived', 'removed'] as const;

/** The numbers lists of another device. An entry that does not hold is left out. */
export function readLists(value: unknown): PeerLists {
  const { users, devices } = asObject(value);
  const read = <Entry>(list: unknown, entryFrom: (entry: JsonObject) => Entry | undefined) =>
    asObjects(list)
      .slice(0, maxListed)
      .flatMap((entry) => entryFrom(entry) ?? []);
  return { users: read(users, userFrom), devices: read(devices, deviceFrom) };
}

function userFrom({ n, ref, kind, name, role, title, status, addedAt, manager }: JsonObject): PeerUser | undefined {
  if (!isNumber(n) || !isRef(ref)) return undefined;
  return eachField<PeerUser>({
    n,
    ref,
    kind: kind === 'ai' ? 'ai' : 'human',
    name: asText(name).slice(0, maxNameChars),
    role: role === 'ceo' ? 'ceo' : 'member',
    title: asText(title).slice(0, maxNameChars) || undefined,
    status: statuses.find((known) => known === status) ?? 'active',
    addedAt: asNumber(addedAt),
    manager: isNumber(manager) ? manager : undefined,
  });
}

function deviceFrom(entry: JsonObject): PeerDevice | undefined {
  const { n, user, kind, name, key, ref, commOnly, addedBy, addedAt, removedAt } = entry;
  if (!isNumber(n) || !isNumber(user) || !isRef(ref)) return undefined;
  return eachField<PeerDevice>({
    n,
    user,
    ref,
    kind: kind === 'pc' || kind === 'phone' ? kind : 'web',
    name: asText(name).slice(0, maxNameChars) || 'Device',
    key: asText(key).slice(0, maxRefChars),
    commOnly: commOnly === true,
    addedBy: isNumber(addedBy) ? addedBy : undefined,
    addedAt: asNumber(addedAt),
    removedAt: asNumber(removedAt),
  });
}

function isNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= maxNumber;
}

function isRef(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxRefChars;
}
