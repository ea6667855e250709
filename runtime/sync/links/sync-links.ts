import type { SyncUnit, SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { SyncPeer } from '../sync-peer.ts';

/** What an area does as devices come and go. */
export interface LinkPart {
  /** After each complete link-up: both sides have all that the other had. */
  steady?(peer: SyncPeer, about: { isFresh: boolean }): void | Promise<void>;
}

/** The links over which records travel: one to each device that takes part in sync and can be reached. */
export interface SyncLinks {
  /** Gives what takes the part out again. */
  join(part: LinkPart): () => void;
  /** Brings the link to that device up anew. Without `refresh`, what lies outside the database is not looked through. */
  online(deviceId: string, refresh?: boolean): void;
  offline(deviceId: string): void;
  linked(deviceId: string): boolean;
  /** Both sides have all that the other had when the link came up. */
  steady(deviceId: string): boolean;
  /** To all but the device that has it already. */
  push(unit: SyncUnit, from?: SyncPeer): void;
  /** Sends what waits, and resolves once it has gone out. */
  flush(): Promise<void>;
  /** At once, beside what is pending. Whether it arrived. */
  send(deviceId: string, units: readonly SyncUnitWire[]): Promise<boolean>;
  /** Calls another method once that device has all that changed here before. Whether it answered. */
  after(deviceId: string, method: string, params: unknown): Promise<boolean>;
  stop(): void;
}
