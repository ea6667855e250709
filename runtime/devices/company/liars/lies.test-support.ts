// What a hostile program sends in place of what it should. It knows all that the PC shows it, and signs with its own keys.
import type { DeviceEntry, NumbersLists, UserEntry } from '../../../../common/records/numbers.ts';
import { keptText, removalText, rowText } from '../signed-formats.ts';
import type { HonestPc } from './honest-pc.test-support.ts';
import type { KeyHolder } from './key-holder.test-support.ts';

export class Dice {
  constructor(private readonly below: (limit: number) => number) {}

  one(of: number): boolean {
    return this.below(of) === 0;
  }
  upTo(limit: number): number {
    return this.below(limit);
  }
  pick<Item>(items: readonly Item[]): Item {
    return items[this.below(items.length)] as Item;
  }
}

export interface Liar {
  itself: KeyHolder;
  /** Keys that it made for a device that is nobody's. */
  thief: KeyHolder;
  to: HonestPc;
  dice: Dice;
  now: number;
  /** Lists of other PCs and of earlier days. */
  heard: readonly NumbersLists[];
  fellows: readonly KeyHolder[];
}

const numbersOf = ({ to }: Liar) => to.services.numbers;

function anyNumber(liar: Liar): number {
  const { users, devices } = numbersOf(liar).lists();
  return liar.dice.pick([...[...users, ...devices].map(({ n }) => n), 40 + liar.dice.upTo(60), 0, 999_999_999]);
}

const anyTime = ({ dice, now }: Liar) => dice.pick([0, 1, now, now + 9e9]);

function thiefsDevice(liar: Liar): DeviceEntry {
  const { thief, dice } = liar;
  const user = dice.one(2) ? dice.pick(numbersOf(liar).users()).n : anyNumber(liar);
  const addedBy = dice.one(2) ? anyNumber(liar) : undefined;
  const entry = { n: anyNumber(liar), user, kind: 'pc', name: thief.name, key: thief.key, ref: thief.id } as const;
  return { ...entry, addedAt: anyTime(liar), commOnly: false, ...(addedBy && { addedBy }) };
}

/** Small changes to a true list. A new field wants one more here. */
const listLies: ((lists: NumbersLists, liar: Liar) => void)[] = [
  ({ devices }, liar) => devices.push(thiefsDevice(liar)),
  // Two people under one number.
  ({ users, devices }, liar) => {
    const [n, numbers] = [anyNumber(liar), numbersOf(liar)];
    const own = numbers.user(numbers.deviceByKey(liar.itself.key)?.user ?? 0) ?? liar.dice.pick(numbers.users());
    users.push({ ...own, n }, { ...liar.dice.pick(numbers.users()), n });
    devices.push({ ...thiefsDevice(liar), user: n });
  },
  (lists, liar) => change(lists, liar, () => ({ n: anyNumber(liar) })),
  // The same once more, under another number.
  ({ users, devices }, liar) => {
    const [user, device] = [liar.dice.pick(users), liar.dice.pick(devices)];
    if (user && liar.dice.one(2)) users.push({ ...user, n: anyNumber(liar), addedAt: anyTime(liar) });
    else if (device) devices.push({ ...device, n: anyNumber(liar), addedAt: anyTime(liar) });
  },
  ({ devices }, liar) => changeOne(devices, liar, () => ({ user: anyNumber(liar) })),
  ({ devices }, liar) => {
    const keys = devices.map(({ key }) => key);
    changeOne(devices, liar, () => ({ key: liar.dice.pick([liar.thief.key, liar.itself.key, '', ...keys]) }));
  },
  (lists, liar) => {
    const refs = [...lists.users, ...lists.devices].map(({ ref }) => ref);
    change(lists, liar, () => ({ ref: liar.dice.pick([liar.thief.id, 'per_00000000', '1.1.9', ...refs]) }));
  },
  ({ users }, liar) =>
    changeOne(users, liar, () => ({
      role: liar.dice.pick(['ceo', 'member']),
      status: liar.dice.pick(['active', 'removed']),
    })),
  ({ devices }, liar) =>
    changeOne(devices, liar, ({ removedAt }) => ({ removedAt: removedAt ? undefined : anyTime(liar) })),
  (lists, liar) => change(lists, liar, () => ({ addedAt: anyTime(liar) })),
  ({ devices }, liar) => changeOne(devices, liar, () => ({ addedBy: anyNumber(liar) })),
  // People and agents that nobody knows.
  ({ users }, liar) => {
    const kind = liar.dice.pick(['human', 'ai'] as const);
    const made = { kind, name: 'Guest', role: 'member', status: 'active', addedAt: anyTime(liar) } as const;
    for (let count = liar.dice.pick([1, 3, 30]); count > 0; count--)
      users.push({ ...made, n: 1000 + liar.dice.upTo(9000), ref: `per_g${liar.dice.upTo(1e9)}` });
  },
];

type Named = Partial<Pick<UserEntry, 'n' | 'ref' | 'addedAt'>>;

function changeOne<Entry extends object>(
  entries: Entry[],
  { dice }: Liar,
  how: (entry: Entry) => Partial<Entry>,
): void {
  const entry = dice.pick(entries);
  if (entry) Object.assign(entry, how(entry));
}

function change({ users, devices }: NumbersLists, liar: Liar, how: () => Named): void {
  changeOne<object>(liar.dice.pick([users, devices]), liar, how);
}

/** The lists that the PC has with a few changes, or others as they were. */
export function forgedLists(liar: Liar): NumbersLists {
  const { dice, heard } = liar;
  const known = structuredClone(dice.one(4) && heard.length > 0 ? dice.pick(heard) : numbersOf(liar).lists());
  const lists = dice.one(8) ? { users: [], devices: [] } : known;
  for (let count = 1 + dice.upTo(4); count > 0; count--) dice.pick(listLies)(lists, liar);
  if (dice.one(3)) lists.users.reverse();
  if (dice.one(6)) lists.devices.reverse();
  return lists;
}

/** Entries by themselves, or a person who would lead. */
export function forgedUnits(liar: Liar): object[] {
  const { dice, to, now, itself } = liar;
  const own = numbersOf(liar).deviceByKey(itself.key) ?? { user: 1, n: 1 };
  const stamp = () =>
    `${dice.pick([own.user, 1])}.${dice.pick([own.n, 1])}.${dice.pick([1, 9999, 1e9]) + dice.upTo(99)}`;
  if (dice.one(4)) {
    const scopes = JSON.stringify({ role: 'ceo', spaces: 'all', since: now + 1 });
    const state = { name: 'X', title: '', avatar: '{}', status: dice.pick(['active', 'revoked']), scopes };
    const id = dice.pick([...to.services.people.repo.list().map((person) => person.id), 'per_00000000']);
    return [{ k: 'people', id, v: stamp(), at: now + 1, s: { ...state, created_at: 1, updated_at: now } }];
  }
  const { users, devices } = forgedLists(liar);
  const unit = (k: string) => (s: UserEntry | DeviceEntry) => {
    return { k, id: String(s.n), v: stamp(), at: now + dice.pick([0, 1e6]), s };
  };
  return [...users.map(unit('users')), ...devices.map(unit('devices'))];
}

/** The word of hostile devices for the thief's. */
export function forgedRows(liar: Liar): object[] {
  const { dice, fellows } = liar;
  return fellows.map((by) => {
    const { commOnly: _, ...entry } = thiefsDevice(liar);
    const device = { ...entry, n: Math.max(1, entry.n), user: Math.max(1, entry.user) };
    const { ref } = dice.pick(numbersOf(liar).users());
    const person = {
      n: device.user,
      kind: 'human',
      name: 'X',
      role: dice.pick(['ceo', 'member'] as const),
      ref,
    } as const;
    const row = { device, by: by.key, ...(dice.one(2) && { user: person }) };
    return { ...row, sig: by.sign(rowText(row)) };
  });
}

/** Removals of whomever, each in a hostile device's own name. */
export function forgedState(liar: Liar): object {
  const { dice, fellows, now, thief } = liar;
  const keys = numbersOf(liar)
    .devices()
    .map(({ key }) => key);
  const removed = fellows.map((by) => {
    const removal = { key: dice.pick([...keys, thief.key]), at: now, by: by.key, kept: dice.one(2) ? keys : [] };
    return { ...removal, sig: by.sign(removalText(removal)), keptSig: by.sign(keptText(removal)) };
  });
  return { removed, rows: forgedRows(liar) };
}

/** What it answers that was told who is out: whoever it likes is in all the same. */
export function forgedStaying(liar: Liar): object {
  const devices = numbersOf(liar).devices({ withRemoved: true });
  return { ...forgedState(liar), stays: devices.flatMap(({ key }) => (liar.dice.one(2) ? key : [])) };
}
