import type { Crosses } from '../../../common/devices/crossings.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import type { SyncPeer } from '../sync-peer.ts';

/** How a received record comes in. */
export interface Arrival {
  from: SyncPeer;
  /** The time of the change, and its version, which says on which PC it was made. */
  at: number;
  v: string;
  /** Old history for a device that had nothing: it arrives as read and wakes nobody. */
  first: boolean;
  /** The member on whose PC it was written. */
  personId?: string;
  /** The version that was here before. */
  local?: Pick<SyncUnit, 'v' | 'at'>;
  /** That one is newer, and only some parts of what came are later. */
  isOlder?: true;
}

/**
 * "kept": the version here stays, and goes out again as the newer one. "merged": what is here now holds more than what
 * came, and goes out as a version of its own; never for a mere difference, or two PCs answer each other for ever.
 */
export type HowWritten = 'kept' | 'merged' | undefined;

export interface NewRecord {
  key: string;
  state: JsonObject;
  arrival: Arrival;
}

/** A record that cannot be stored without another one, which has not come yet. */
export class NotHereYet extends Error {
  constructor(
    message: string,
    readonly kind: string,
    readonly key: string,
  ) {
    super(message);
  }
}

export type ReportChange = (kind: string, key: string, gone?: boolean) => void;

interface KindBasics {
  /** `k` on the wire. Who gets it stands in the list of what crosses. */
  readonly name: Crosses;
  /** What of a state counts as a change, when not all of it does. */
  compared?(state: JsonObject): JsonObject;
  /** Whether the state says "removed". Such a state still travels. */
  removal?(state: JsonObject): boolean;
  /** Devices with an older version know a removal by its missing state, so what it says goes beside it. */
  readonly buries?: true;
  /** A key that may no longer travel, though its record is here, goes on the other devices. */
  readonly retracts?: boolean;
  /** A removal holds against every edit, however late: others went on without it. */
  readonly staysRemoved?: true;
  /** Further records that are looked at whenever this state changes. */
  along?(state: JsonObject): { kind: string; key: string }[];
  /** Sources of change besides the marked tables. Gives what ends the listening. */
  listen?(report: ReportChange): () => void;
  /** Every device holds the removal, and its tombstone is gone. */
  forget?(key: string): void;
}

/** Records of the database. All steps run in one transaction, and what other records change by them is no news. */
export interface RecordKind extends KindBasics {
  readonly isOutside?: false;
  /**
   * In the order in which they get their first stamps; those that have one may be left out. Of many, each is read when it
   * is asked for: time may pass in between.
   */
  keys(): Iterable<string>;
  read(key: string): JsonObject | undefined;
  /** The state as it travels, with what counts as no change of it. `changedAt`: the time of its version. */
  dated?(key: string, state: JsonObject, changedAt: number): JsonObject;
  /** The record gets another version: its time says nothing of parts that have not changed. */
  keepTimes?(key: string): void;
  /** The state that came is no news, but its parts may have been changed later there. */
  takeTimes?(key: string, state: JsonObject, arrival: Arrival): void;
  /** Whether a version that is older than the one here has parts that were changed later. */
  hasLater?(key: string, state: JsonObject, arrival: Arrival): boolean;
  has(key: string): boolean;
  /** What a PC of the company says of a record, and what of it counts here, whether it is news or not. */
  heard?(key: string, said: JsonObject, taken: JsonObject, about: { from: SyncPeer; isKnown: boolean }): void;
  write(key: string, state: JsonObject, arrival: Arrival, existed: boolean): HowWritten;
  /** Each record travels as it stands: its first stamp needs no look at it. */
  readonly isPlain?: true;
  /** By key, much faster than one by one. */
  readMany?(keys: readonly string[]): ReadonlyMap<string, JsonObject>;
  /**
   * Stores records that were never here, much faster than one by one. False when one of them wants more: whatever was
   * written is then undone, and each goes through `write`. `npm run bench sync` shows whether this way is still taken.
   */
  writeNew?(records: readonly NewRecord[]): boolean;
  drop(key: string, arrival: Arrival): void;
  /** For a removal that came: whether the record stays, since what it belongs to does. It then goes out again, as made anew. */
  outlives?(key: string, arrival: Arrival): boolean;
  /** Of a record that was removed here: whether another device is about to send it as made anew. What belongs to it waits. */
  comesBack?(key: string): boolean;
  /** Tells this PC of what was written, after the whole call. `state` is what came. */
  emit(key: string, arrival: Arrival, existed: boolean, state?: JsonObject): void;
  /** Of a kind that stays removed: whether the record began after that removal, under the same key. */
  isMadeAnew?(state: JsonObject, removedAt: number): boolean;
  /** The app has another version now, which may know what was only kept before. */
  updated?(): void;
  /** What follows from other records may differ from PC to PC: it is told like a change. */
  readonly followsItself?: true;
  /** Brings what follows from other records up to date before a change is stamped. */
  settle?(key: string): void;
}

/** What lies outside the database: files, the keychain, a sign-in. */
export interface OutsideKind extends KindBasics {
  readonly isOutside: true;
  /** Several of its records may come in at the same time, and somebody may change one while it does. */
  readonly together?: true;
  keys(): Promise<string[]>;
  read(key: string): Promise<JsonObject | undefined>;
  /** The same in this very step, for a kind of which there may be thousands. */
  readNow?(key: string): JsonObject | undefined;
  has(key: string): Promise<boolean>;
  write(key: string, state: JsonObject, arrival: Arrival, existed: boolean): Promise<HowWritten>;
  /**
   * Takes in records that were never here, much faster than one by one. Calls `stored` with their keys in the transaction
   * after which they stand here. The others go through `write`.
   */
  writeNew?(records: readonly NewRecord[], stored: (keys: readonly string[]) => void): Promise<void>;
  drop(key: string, arrival: Arrival): Promise<void>;
  emit(key: string, arrival: Arrival, existed: boolean): void;
  /** Looks at the source again, and reports what has changed since. */
  refresh?(report: ReportChange): Promise<void>;
}

export type SyncKind = RecordKind | OutsideKind;

/** Its records name files, which may be large: the device fetches them before it answers. */
export function namesFiles(kind: SyncKind | undefined): boolean {
  return kind?.isOutside === true && kind.together === true;
}
