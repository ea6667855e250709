import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import type { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import type { SyncKind } from '../kinds/sync-kind.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { SyncSeen } from './sync-seen.ts';

export interface UnitsAnswer {
  seen: VersionVector;
  failed?: { k: string; id: string; why: string }[];
}

/** The versions of all records that the company's devices share: stamps what changes here, and takes in what comes. */
export interface SyncRecords {
  readonly units: SyncUnits;
  readonly seen: SyncSeen;
  /** In the order in which they are sent and applied. */
  readonly kinds: readonly SyncKind[];
  /** Grows with each renumbering: what was read before carries old numbers. */
  readonly epoch: number;
  /** Whoever carries units to other devices hears of each new version here; `from` has it already. */
  onVersion: (unit: SyncUnitWire, from?: SyncPeer) => void;

  self(): SyncPeer | undefined;
  /** The device with that row, while it takes part in sync. */
  peer(deviceId: string): SyncPeer | undefined;
  /** Starts to follow changes, and stamps what has no stamp yet. */
  attach(): () => void;
  /** Resolves once every record of the database has its first stamp. */
  stamped(): Promise<void>;
  /** Stamps what was marked since. Before each answer, sending and applying. */
  settle(): void;
  /** Stamps what lies outside the database and has no unit yet. */
  stampOutside(options?: { refresh?: boolean }): Promise<void>;
  changed(kind: string, key: string, gone?: boolean): void;
  /** The current version, once its latest change is stamped. */
  unitOf(kind: string, key: string): Promise<SyncUnitWire | undefined>;
  /** Nothing for a unit that is out of date: its new version goes out by itself. */
  wireOf(unit: SyncUnit): Promise<SyncUnitWire | undefined>;
  /** The parameters of "sync.units", as they came. */
  apply(params: unknown, from: SyncPeer): Promise<UnitsAnswer>;
}
