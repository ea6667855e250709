// What the two sides of pairing show to their people.

import type { Receiver } from '../devices/crossings.ts';
import type { DeviceKind } from './device.ts';
import type { PersonRole } from './person.ts';
import type { PersonText } from './person-columns.ts';

export interface IncomingRequest {
  id: string;
  kind: 'company' | 'personal';
  deviceKind: DeviceKind;
  deviceId: string;
  name: string;
  fingerprint: string;
  /** Four digits, which the other device shows too. */
  code: string;
  address?: string;
  expiresAt: number;
  /** It came with the digits that the person's press on "Add a device" showed, so it is hardly one of a crowd. */
  hasPlace?: true;
  /** What the newcomer calls its person. */
  proposedName?: string;
  /** `id`: of their record on the PC that shows the request. */
  user?: { n: number; name: string; id?: string };
  /** The phones whose place this one may take, should it be the same one. */
  replaces?: OlderPhone[];
}

export interface OlderPhone {
  id: string;
  name: string;
  lastSeenAt?: number;
  personId?: string;
}

export type OutgoingStatus =
  /** An agent has asked, and nothing goes out before the person's yes. */
  | 'confirm'
  | 'waiting'
  /** Accepted over there. The person here says whether both screens showed the same digits. */
  | 'compare'
  /** Said so. It can no longer be cancelled. */
  | 'joining'
  | 'accepted'
  | 'declined'
  | 'expired'
  | 'failed'
  | 'cancelled';

export interface OutgoingRequest {
  id: string;
  typed: string;
  kind: 'company' | 'personal';
  company?: string;
  person?: string;
  myName?: string;
  /** The one that answered. */
  deviceId: string;
  name: string;
  /** Whose device that is, as far as it says so. */
  owner?: string;
  /** The device at which somebody accepted: it showed the same code. */
  acceptedAt?: string;
  /** Once accepted: as whose PC, which says what it shares with the others. */
  joinsAs?: Receiver;
  /** Who owns the company. */
  leader?: string;
  fingerprint: string;
  code: string;
  status: OutgoingStatus;
  expiresAt: number;
  reason?: string;
}

export interface NewPerson extends Partial<Record<PersonText, string>> {
  name: string;
  managerId?: string;
  role?: PersonRole;
}

/** The answer of a person to a device that asks to join. */
export interface Decision {
  /** Whose device it becomes. */
  user?: number;
  newPerson?: NewPerson;
  /** Whether a colleague's PC gets the sign-ins of the company's AI plans. */
  plans?: boolean;
  /** The older rows of the same phone, which end. */
  replaces?: string[];
  /** What the device is to be called. */
  name?: string;
  /** The number of the device at which the person said yes: what it brought in is offered for removal with it. */
  by?: number;
}

/** A request that waits on another PC whose word counts here: one of a CEO's, or of the same person. */
export interface RelayedRequest extends IncomingRequest {
  via: { deviceId: string; name: string };
}

/**
 * Somebody who asks at a member's PC, which lets nobody new in. That PC may make up what it says, so there is no code here to
 * compare, and no request to accept.
 */
export interface StrayRequest {
  deviceKind: DeviceKind;
  /** Of the device. */
  name: string;
  proposedName?: string;
  at: { deviceId: string; person: string };
}

/** What the person types on a new device to join. */
export interface CompanyIds {
  companyId?: string;
  myId?: string;
}

export interface PairingState {
  self: {
    deviceId: string;
    name: string;
    fingerprint: string;
    findable: boolean;
    /** This device's numbers. */
    user?: number;
    device?: number;
    ceo?: true;
  } & CompanyIds;
  incoming: (IncomingRequest | RelayedRequest)[];
  /** Who has to ask again, at a PC that may let them in. */
  strays?: StrayRequest[];
  /** So many have asked that new devices are turned away for some minutes. */
  isFull?: boolean;
  /** Typed after a code, these digits keep a place for the device that the person adds now. */
  place?: string;
  outgoing?: OutgoingRequest;
}

/** A code with the link that its QR picture holds. */
export interface PairCode {
  code: string;
  url: string;
  qrDataUrl: string;
}
