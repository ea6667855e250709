// What the mesh reaches through others. Each is handed to it once it exists, and taken back when it stops.
import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SentNotice } from '../../../common/notices.ts';
import type { Device } from '../../../common/records/device.ts';
import type { CompanyIds } from '../../../common/records/pairing.ts';
import type { LinkWire } from '../link/link-wire.ts';
import type { PeerCallOptions } from '../link/peer-rpc.ts';

/** The ways to a PC that no address of its own leads to. */
export interface MeetingWays {
  state(): RelayState;
  /** Addresses that the meeting server knows of the PC. */
  addresses(device: Device): string[];
  /** Straight through both routers. */
  direct(device: Device): Promise<LinkWire> | undefined;
  /** Through the meeting server. */
  tunnel(device: Device): Promise<LinkWire> | undefined;
}

/** The company's word on who belongs to it. */
export interface CompanyDoor {
  ids(): CompanyIds;
  /** Signed rows that vouch for this device. */
  rows(): JsonObject[];
  /** Takes in a device that signed rows vouch for. Says whether it now belongs to the company. */
  admit(rows: JsonObject[], publicKey: Uint8Array, deviceId: string): Promise<boolean>;
  /** Its user has gone, or a CEO has removed it. */
  isRemoved(publicKey: string): boolean;
  /** For a removed device: gives the word that it is out, once it has proved its key. */
  removalsOf?(publicKey: string): (() => JsonObject[]) | undefined;
  /** The PCs that the device with this key had removed, and that still ask to link. */
  disputedBy?(publicKey: string): Device[];
  /** The PC goes of itself, and the others would not take this one's lists for it. */
  leaves?(publicKey: string): void;
  /** That PC says that this one was removed, or without a proof whoever answers in its place. */
  heardRemovals?(said: unknown, deviceId: string, isProven: boolean): void;
}

/** The phones that are linked with this PC. */
export interface PhoneCalls {
  isOnline(deviceId: string): boolean;
  call(deviceId: string, method: string, params: unknown, options?: PeerCallOptions): Promise<PeerAnswer>;
}

export interface Waker {
  /** Fails where the PC did not take it. */
  wake(device: Device | undefined): Promise<void>;
}

export interface MeshHooks {
  /** A PC could not be reached. */
  missed?(): void;
  /** Where the PC may be on this network. */
  near?(device: Device): string[];
  meeting?: MeetingWays;
  company?: CompanyDoor;
  phones?: PhoneCalls;
  waker?: Waker;
  relayNotice?(notice: SentNotice): Promise<void>;
}
