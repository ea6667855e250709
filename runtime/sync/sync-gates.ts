import type { NumbersLists } from '../../common/records/numbers.ts';
import type { SyncUnitWire } from '../../common/records/sync-unit.ts';
import type { SyncPeer } from './sync-peer.ts';

/** A received unit that may come in. */
export interface Admitted {
  /** As it is applied here: a member's `human` is that member. */
  wire: SyncUnitWire;
  /** The member whose PC wrote it into the company. Their version is stamped anew here, so no stamp can be made up. */
  personId?: string;
  /** Before this PC is told of the record. */
  arrived?(existed: boolean): void;
  /** Once the whole call is applied and told: a task that the member finished, say. */
  follow?(existed: boolean): void;
}

/** Decides which record goes to which device, and what is taken from it: what its person may see and do on the page. */
export interface SyncGates {
  /** As that device gets it, or nothing. Reads the state of this very moment. */
  outgoing(unit: SyncUnitWire, to: SyncPeer): SyncUnitWire | undefined;
  /** Nothing for what is left alone. Throws for what failed and has to come again. */
  incoming(unit: SyncUnitWire, from: SyncPeer): Admitted | undefined;
  /** These have arrived at that device. */
  sent(units: readonly SyncUnitWire[], to: SyncPeer): void;
  /** That device could not take these yet. They go out a few times more. */
  failed?(units: readonly { kind: string; key: string; why?: unknown }[], by: SyncPeer): void;
  /** The numbers lists as that device gets them. */
  lists?(ours: NumbersLists, to: SyncPeer | undefined): NumbersLists;
}
