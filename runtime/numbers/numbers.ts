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
import { followMovedIds, noteMovedIds } from './restamp/follow-moved-ids.ts';
import { IdsWouldMove } from './restamp/restamp-ids.ts';
import { deviceEntries, deviceEntryBy, ownNumbers, writeAddedBy, writeCommOnly } from './stores/device-numbers.ts';
import { counterOf, raiseCounter, takeCounter } from './stores/stamp-counters.ts';
import { unnumberedUsers } from './stores/user-records.ts';
import { userNumberOf, userRow } from './stores/user-rows.ts';
import { userEntries, userEntry } from './user-entries.ts';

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
  /** Runs a step while no agent works here: whatever a turn holds, and what its model has read, names records by id. */
  betweenTurns<T>(step: () => T): Promise<T>;
}

/** The versions of shared records, whose stamps and keys carry numbers. */
interface NumberedVersions {
  settleMany(): Promise<void>;
  /** Within the transaction that moves them, and so is `renumber`. */
  settle(): void;
  renumber(moves: NumberingResult): void;
}

/** Every user and device of the company has a small number, the same on all linked PCs. Keeps no state of its own. */
export class Numbers {
  /** Set by company sync. */
  versions?: NumberedVersions;
  private readonly db: Database;

  constructor(private readonly options: NumbersOptions) {
    const { db, bus, log, stampIds } = options;
    this.db = db;
    registerNumbers(db, {
      stampIds,
      announce: (list, n) =>
        guarded(log, 'numbers: an announcement failed', () => bus.emit('numbers.changed', { list, n })),
    });
    followMovedIds(db, options.paths, log);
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
    return userEntries(this.db, this.options.ownerName);
  }

  user(n: number): UserEntry | undefined {
    const row = userRow(this.db, n);
    return row && userEntry(this.db, this.options.ownerName, row);
  }

  userOf(ref: string): UserEntry | undefined {
    const n = userNumberOf(this.db, ref);
    return n === undefined ? this.users().find((user) => user.ref === ref) : this.user(n);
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
      const merge = (mayMoveIds: boolean) =>
        isDeepStrictEqual(ours, this.lists()) ? this.#merge(theirs, mayMoveIds) : undefined;
      const result = await this.#renumber(merge, 'numbers taken');
      if (result) return result;
    }
  }

  /** Merges the lists of a PC that asks, and gives ours from before: both PCs must merge the same two lists. */
  async answer(theirs: PeerLists): Promise<{ ours: NumbersLists; result: NumberingResult }> {
    let ours = this.lists();
    const merge = (mayMoveIds: boolean) => {
      ours = this.lists();
      return this.#merge(theirs, mayMoveIds);
    };
    const result = await this.#renumber(merge, 'numbers taken');
    return { ours, result };
  }

  /** Replaces this PC's numbering by the joined company's, in which this PC has the numbers `me`. */
  join(theirs: PeerLists, me: OwnNumbers): Promise<NumberingResult> {
    const join = (mayMoveIds: boolean) => joinNumbers(this.db, completeLists(theirs), me, mayMoveIds);
    return this.#renumber(join, 'numbers joined', { devices: me.device });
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

  /** Makes `by` the device that brought these in. */
  setAddedBy(devices: readonly number[], by: number | undefined): void {
    const changed = this.db.tx(() => devices.filter((n) => writeAddedBy(this.db, n, by)));
    for (const n of changed) announceNumber(this.db, 'devices', n);
  }

  legend(hasTool?: (name: string) => boolean): string {
    return legendOf({ users: this.users(), devices: this.devices() }, this.self()?.device, hasTool);
  }

  #merge(theirs: PeerLists, mayMoveIds: boolean): NumberingResult {
    return takeNumbers(this.db, completeLists(theirs), mayMoveIds);
  }

  /**
   * Ids move only between turns; a merge that moves none, as nearly all, disturbs nobody. Announces every number that
   * moved, and `placed` in any case, once what is named after ids has followed.
   */
  async #renumber<Result extends NumberingResult | undefined>(
    work: (mayMoveIds: boolean) => Result,
    message?: string,
    placed: { [List in NumberedList]?: number } = {},
  ): Promise<Result> {
    const step = (mayMoveIds: boolean) =>
      this.db.tx(() => {
        this.versions?.settle();
        const result = work(mayMoveIds);
        if (result) this.versions?.renumber(result);
        if (result) this.#follow(result, message, placed);
        return result;
      });
    try {
      return step(false);
    } catch (error) {
      if (!(error instanceof IdsWouldMove)) throw error;
      await this.versions?.settleMany();
      return this.options.betweenTurns(() => step(true));
    }
  }

  #follow(result: NumberingResult, message: string | undefined, placed: { [List in NumberedList]?: number }): void {
    const { db, paths, log, clock, bus } = this.options;
    noteMovedIds(db, result.ids, clock.now());
    if (result.ids.length > 0)
      db.afterCommit(() => {
        followMovedIds(db, paths, log);
        guarded(log, 'numbers: an announcement failed', () => bus.emit('ids.moved', { ids: result.ids }));
      });
    for (const list of ['users', 'devices'] as const) {
      const numbers = new Set([...result[list].map(([, to]) => to), placed[list]]);
      for (const n of numbers) if (n !== undefined) announceNumber(db, list, n);
    }
    const { users, devices, restamped } = result;
    if (message && users.length + devices.length + restamped > 0)
      db.afterCommit(() => log.info(message, { users, devices, restamped }));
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
