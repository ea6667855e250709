import type { SyncUnitWire } from '../../common/records/sync-unit.ts';
import type { SyncPeer } from './sync-peer.ts';

/** A received unit that may come in. */
export interface Admitted {
  /** As it is applied: in the company's view, and stamped anew when a member's PC wrote it. */
  wire: SyncUnitWire;
  /** The CEO's PC shared it with this member's PC. */
  isScoped?: boolean;
  /** The member whose PC wrote it into the company. */
  person?: string;
  /** Runs once the whole call is applied: a task that the member finished, say. */
  follow?(): void;
}

/** Decides which record goes to which device, and what is taken from it: what its person may see and do on the page. */
export interface SyncGates {
  /** As that device gets it, or nothing. Reads the state of this very moment. */
  outgoing(unit: SyncUnitWire, to: SyncPeer): SyncUnitWire | undefined;
  /** Nothing for what is left alone. Throws for what failed and has to come again. */
  incoming(unit: SyncUnitWire, from: SyncPeer): Admitted | undefined;
  /** These went out to that device. */
  sent(units: readonly SyncUnitWire[], to: SyncPeer): void;
}
