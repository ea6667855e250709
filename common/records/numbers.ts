import type { UserFacts } from './user-facts.ts';

export type NumberedList = 'users' | 'devices';
export type UserKind = 'human' | 'ai';

/** The numbers that a device puts into its stamps. */
export interface OwnNumbers {
  user: number;
  device: number;
}

export interface UserEntry extends UserFacts {
  n: number;
  /** "human", a person's id or an agent's id. */
  ref: string;
  kind: UserKind;
  addedAt: number;
  /** A user number. */
  manager?: number;
}

export interface DeviceEntry {
  n: number;
  user: number;
  kind: 'pc' | 'phone' | 'web';
  name: string;
  /** The public key; empty when the device has none. */
  key: string;
  commOnly: boolean;
  /** A device number. */
  addedBy?: number;
  addedAt: number;
  removedAt?: number;
  /** The device's id. */
  ref: string;
}

export interface NumbersLists {
  users: UserEntry[];
  devices: DeviceEntry[];
}
