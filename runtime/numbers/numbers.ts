import { isDeepStrictEqual } from 'node:util';
import type { DeviceEntry, NumberedList, NumbersLists, OwnNumbers, UserEntry } from '../../common/records/numbers.ts';
import { formatStamp, parseStamp } from '../../common/stamps.ts';
import type { Clock } from '../../common/time/clock.ts';
import { guarded, type Log } from '../../machine/log/log.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import type { Database } from '../storage/database.ts';
import type { EventBus } from '../storage/event-bus.ts';
import { giveNumbers } from './give-numbers.ts';
import { legendOf } from './legend.ts';
import { joinNumbers } from './merge/join-numbers.ts';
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
import { takeNumbers } from './merge/take-numbers.ts';
import { announceNumber, registerNumbers } from './registration.ts';
import { moveAgentFolders } from './restamp/move-agent-folders.ts';
import { deviceEntries, deviceEntryBy, ownNumbers, writeCommOnly } from './stores/device-numbers.ts';
import { counterOf, raiseCounter, takeCounter } from './stores/stamp-counters.ts';
import { unnumberedUsers } from './stores/user-records.ts';
import { userEntries } from './user-entries.ts';

interface NumbersOptions {
  db: Database;
  clock: Clock;
  log: Log;
  bus: EventBus;
  paths: Pick<DataPaths, 'data' | 'workspace'>;
  /** The profile name of the settings. */
  ownerName(): string;
  /** Whether `newRecordId` gives stamps on this database. */
  stampIds: boolean;
}

/** Every user and device of the company has a small number, the same on all linked PCs. Keeps no state of its own. */
export class Numbers {
  private readonly db: Database;

  constructor(private readonly options: NumbersOptions) {
    const { db, bus, log, stampIds } = options;
    this.db = db;
    registerNumbers(db, {
      stampIds,
      announce: (list, n) =>
        guarded(log, 'numbers: an announcement failed', () => bus.emit('numbers.changed', { list, n })),
    });
    this.#giveMissing();
  }

  self(): OwnNumbers | undefined {
    return ownNumbers(this.db);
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
    return userEntries(this.db, this.options.ownerName());
  }

  user(n: number): UserEntry | undefined {
    return this.users().find((user) => user.n === n);
  }

  userOf(ref: string): UserEntry | undefined {
    return this.users().find((user) => user.ref === ref);
  }

  devices({ withRemoved = false } = {}): DeviceEntry[] {
    return deviceEntries(this.db).filter((device) => withRemoved || device.removedAt === undefined);
  }

  device(n: number): DeviceEntry | undefined {
    return deviceEntryBy(this.db, 'n', n);
  }

  deviceByKey(publicKey: string): DeviceEntry | undefined {
    return deviceEntryBy(this.db, 'public_key', publicKey);
  }

  deviceByRef(id: string): DeviceEntry | undefined {
    return deviceEntryBy(this.db, 'id', id);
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
      if (isDeepStrictEqual(ours, this.lists())) return this.take(theirs);
    }
  }

  /** Merges the lists of a PC that asks, and gives ours from before: both PCs must merge the same two lists. */
  answer(theirs: PeerLists): { ours: NumbersLists; result: NumberingResult } {
    return { ours: this.lists(), result: this.take(theirs) };
  }

  /** Merges a linked PC's lists with this PC's. */
  take(theirs: PeerLists): NumberingResult {
    const result = this.#renumber(() => takeNumbers(this.db, completeLists(theirs)));
    this.#logChanges('numbers taken', result);
    return result;
  }

  /** Replaces this PC's numbering by the joined company's, in which this PC has the numbers `me`. */
  join(theirs: PeerLists, me: OwnNumbers): NumberingResult {
    const result = this.#renumber(() => joinNumbers(this.db, completeLists(theirs), me), { devices: me.device });
    this.#logChanges('numbers joined', result);
    return result;
  }

  /** Applies one synced entry of a list. */
  put({ list, entry }: { list: 'users'; entry: PeerUser } | { list: 'devices'; entry: PeerDevice }): NumberingResult {
    return this.#renumber(
      () => (list === 'users' ? putUser(this.db, completeUser(entry)) : putDevice(this.db, completeDevice(entry))),
      { [list]: entry.n },
    );
  }

  setCommOnly(n: number, on: boolean): void {
    if (writeCommOnly(this.db, n, on)) announceNumber(this.db, 'devices', n);
  }

  legend(hasTool?: (name: string) => boolean): string {
    return legendOf({ users: this.users(), devices: this.devices() }, this.self()?.device, hasTool);
  }

  /** Announces new ids, every number that moved, and `placed` in any case, once the agents' folders have followed. */
  #renumber(work: () => NumberingResult, placed: { [List in NumberedList]?: number } = {}): NumberingResult {
    const { db, bus, paths, log } = this.options;
    const result = db.tx(work);
    db.afterCommit(() => {
      moveAgentFolders(paths, result.ids, log);
      if (result.restamped > 0) bus.emit('ids.changed', {});
    });
    for (const list of ['users', 'devices'] as const) {
      const numbers = new Set([...result[list].map(([, to]) => to), placed[list]]);
      for (const n of numbers) if (n !== undefined) announceNumber(db, list, n);
    }
    return result;
  }

  #logChanges(message: string, { users, devices, restamped }: NumberingResult): void {
    if (users.length + devices.length + restamped > 0) this.options.log.info(message, { users, devices, restamped });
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
