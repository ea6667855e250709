import { isDeepStrictEqual } from 'node:util';
import type { DeviceEntry, NumbersLists, OwnNumbers, UserEntry } from '../../common/records/numbers.ts';
import { formatStamp, parseStamp } from '../../common/stamps.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Database } from '../storage/database.ts';
import { claimDevice, isClaimed } from '../storage/numbers/claimed-devices.ts';
import {
  deviceEntries,
  deviceEntryBy,
  deviceNumbersByKey,
  hasOtherDevice,
  ownNumbers,
  writeAddedBy,
  writeCommOnly,
} from '../storage/numbers/device-numbers.ts';
import { giveNumbers } from '../storage/numbers/give-numbers.ts';
import { announceNumber, registerNumbers } from '../storage/numbers/registration.ts';
import { counterOf, raiseCounter, takeCounter } from '../storage/numbers/stamp-counters.ts';
import { unnumberedUsers } from '../storage/numbers/user-records.ts';
import { userNumberOf, userRow } from '../storage/numbers/user-rows.ts';
import { ReadOnce } from '../storage/read-once.ts';
import { ListsMerger, type MergerOptions, type NumberedVersions } from './merge/lists-merger.ts';
import type { NumberingResult } from './merge/numbering-result.ts';
import {
  completeDevice,
  completeLists,
  completeUser,
  type PeerDevice,
  type PeerLists,
  type PeerUser,
} from './merge/peer-lists.ts';
import { putDevice, putUser } from './merge/put-entry.ts';
import { copyPeople } from './merge/take-numbers.ts';
import { followMovedIds } from './restamp/follow-moved-ids.ts';
import { userEntries, userEntry } from './user-entries.ts';
import { userNumberHere } from './user-here.ts';

const fewReads = 16;

const taken = { message: 'numbers taken' };

/** What a linked PC has merged is not what stands here any more. */
class ListsChanged extends Error {}

interface NumbersOptions extends MergerOptions {
  /** The profile name of the settings. */
  ownerName(): string;
  /** Whether `newRecordId` gives stamps on this database. */
  stampIds: boolean;
}

/** Every user and device of the company has a small number, the same on all linked PCs. Keeps no state of its own. */
export class Numbers {
  /** Set by company sync. */
  versions?: NumberedVersions;
  private readonly db: Database;
  readonly #merger: ListsMerger;
  /** Who is in is asked for each of all devices, and of whoever had let it in. */
  readonly #read: ReadOnce;

  constructor(private readonly options: NumbersOptions) {
    const { db, bus, log, stampIds } = options;
    this.db = db;
    this.#read = new ReadOnce(db);
    registerNumbers(db, {
      stampIds,
      announce: (list, n) =>
        guarded(log, 'numbers: an announcement failed', () => bus.emit('numbers.changed', { list, n })),
    });
    followMovedIds(db, options.paths, log);
    this.#merger = new ListsMerger(options, () => this.versions);
    this.#giveMissing();
  }

  self(): OwnNumbers | undefined {
    return this.#read.get('self', () => ownNumbers(this.db));
  }

  /** A new stamp made by this device, by default for its own user. */
  next(user?: number): string {
    const self = this.self();
    if (!self) throw new Error('This device has no number yet.');
    const owner = user ?? self.user;
    return formatStamp({ user: owner, device: self.device, counter: takeCounter(this.db, owner) });
  }

  counter(user?: number): number {
    const self = this.self();
    return self ? counterOf(this.db, user ?? self.user) : 0;
  }

  /** Raises the counter past a stamp of this device, which would otherwise be made again after a restore. */
  atLeast(text: string): void {
    const stamp = parseStamp(text);
    if (stamp && stamp.device === this.self()?.device) raiseCounter(this.db, stamp.user, stamp.counter);
  }

  users(): UserEntry[] {
    if (unnumberedUsers(this.db).length > 0) this.#giveMissing();
    return userEntries(this.db, this.options.ownerName);
  }

  user(n: number): UserEntry | undefined {
    const { ownerName } = this.options;
    return this.#read.get(`user ${n} ${ownerName()}`, () => {
      const row = userRow(this.db, n);
      return row && userEntry(this.db, ownerName, row);
    });
  }

  /** By the id that they have in the records here. */
  userOf(id: string): UserEntry | undefined {
    const n = userNumberHere(this.db, id);
    return n === undefined ? this.userByRef(id) : this.user(n);
  }

  /** By the id that they have in the company's lists. */
  userByRef(ref: string): UserEntry | undefined {
    const n = userNumberOf(this.db, ref);
    return n === undefined ? this.users().find((user) => user.ref === ref) : this.user(n);
  }

  devices({ withRemoved = false } = {}): DeviceEntry[] {
    const all = this.#read.get('devices', () => deviceEntries(this.db));
    return all.filter((device) => withRemoved || device.removedAt === undefined);
  }

  /** Whether the company has another device than this one. */
  hasOtherDevice(): boolean {
    return hasOtherDevice(this.db);
  }

  device(n: number): DeviceEntry | undefined {
    return this.#device('n', n);
  }

  deviceByKey(publicKey: string): DeviceEntry | undefined {
    return this.#device('public_key', publicKey);
  }

  deviceByRef(id: string): DeviceEntry | undefined {
    return this.#device('id', id);
  }

  /** Some steps ask for one, and others for each of all: whoever has asked for a few is answered from a list. */
  #device(by: 'n' | 'id' | 'public_key', value: number | string): DeviceEntry | undefined {
    if (this.#read.size < fewReads)
      return this.#read.get(`device ${by} ${value}`, () => deviceEntryBy(this.db, by, value));
    const all = this.#read.get(`devices by ${by}`, () => {
      const devices = this.devices({ withRemoved: true });
      if (by !== 'public_key') return new Map(devices.map((device) => [by === 'n' ? device.n : device.ref, device]));
      const numbered = new Map(devices.map((device) => [device.n, device]));
      return new Map(deviceNumbersByKey(this.db).map(([key, n]) => [key, numbered.get(n)]));
    });
    return (all as Map<number | string, DeviceEntry | undefined>).get(value);
  }

  /** As linked PCs exchange them. A removed device keeps its number, so it stays in them. */
  lists(): NumbersLists {
    return { users: this.users(), devices: this.devices({ withRemoved: true }) };
  }

  /**
   * Agrees on the numbers with a linked PC: `ask` sends our lists and gives what `answer` gave there. What changes here
   * while it waits is in no merge of that PC, so it asks again.
   */
  async exchange(ask: (ours: NumbersLists) => Promise<PeerLists>): Promise<NumberingResult> {
    for (;;) {
      const ours = this.lists();
      const theirs = await ask(ours);
      const given = () => {
        if (!isDeepStrictEqual(ours, this.lists())) throw new ListsChanged();
        return { lists: completeLists(theirs) };
      };
      try {
        return await this.#merger.merge(given, taken);
      } catch (error) {
        if (!(error instanceof ListsChanged)) throw error;
      }
    }
  }

  /** Merges the lists of a PC that asks, and gives ours from before: both PCs must merge the same two lists. */
  async answer(theirs: PeerLists): Promise<{ ours: NumbersLists; result: NumberingResult }> {
    let ours = this.lists();
    const given = () => {
      ours = this.lists();
      return { lists: completeLists(theirs) };
    };
    const result = await this.#merger.merge(given, taken);
    return { ours, result };
  }

  /** Takes over the company's lists as they stand. Whoever is known here alone makes way. */
  async follow(theirs: PeerLists): Promise<NumberingResult> {
    return this.#merger.merge(() => ({ lists: completeLists(theirs), follows: true }), taken);
  }

  /** Takes over what the company says of its people, and leaves all numbers as they were merged. */
  copyPeople(theirs: PeerLists): void {
    this.versions?.settle();
    for (const n of copyPeople(this.db, completeLists(theirs))) announceNumber(this.db, 'users', n);
  }

  /** Replaces this PC's numbering by the joined company's, in which this PC has the numbers `me`. */
  async join(theirs: PeerLists, me: OwnNumbers): Promise<NumberingResult> {
    const given = () => ({ lists: completeLists(theirs), me });
    return this.#merger.merge(given, { message: 'numbers joined', placed: { devices: me.device } });
  }

  /** After ids have moved, the steps of the agents' runs hold old ones for a while. */
  journalFollowed(): Promise<void> {
    return this.#merger.journalFollowed;
  }

  /** Takes in one synced entry of a list. Fails where a number would have to move: that waits for an `exchange`. */
  put({ list, entry }: { list: 'users'; entry: PeerUser } | { list: 'devices'; entry: PeerDevice }): void {
    this.db.tx(() => {
      if (list === 'users') putUser(this.db, completeUser(entry));
      else putDevice(this.db, completeDevice(entry));
      announceNumber(this.db, list, entry.n);
    });
  }

  setCommOnly(n: number, on: boolean): void {
    if (writeCommOnly(this.db, n, on)) announceNumber(this.db, 'devices', n);
  }

  /** Makes `by` the device that brought this one in, of which all hear afterwards. */
  writeAddedBy(n: number, by: number | undefined): void {
    writeAddedBy(this.db, n, by);
  }

  /** The same of several, and tells of it. */
  setAddedBy(devices: readonly number[], by: number | undefined): void {
    const changed = this.db.tx(() => devices.filter((n) => writeAddedBy(this.db, n, by)));
    for (const n of changed) announceNumber(this.db, 'devices', n);
  }

  /** Whether the person at this PC has said that the device is theirs, though none of their own had let it in. */
  isClaimed(n: number): boolean {
    const device = this.device(n);
    return device !== undefined && isClaimed(this.db, device);
  }

  claim(n: number): void {
    const device = this.device(n);
    if (!device) return;
    claimDevice(this.db, device, this.options.clock.now());
    announceNumber(this.db, 'devices', n);
  }

  #giveMissing(): void {
    const { db, clock, log } = this.options;
    guarded(log, 'numbers: giving numbers failed – new things keep old-shape ids', () => {
      const { users, devices, given } = giveNumbers(db, clock.now());
      for (const { list, n } of given) announceNumber(db, list, n);
      if (given.length > 0) log.info('numbers given', { users, devices });
    });
  }
}
