import {
  dropUndefined,
  type EachField,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  type Row,
} from '../columns.ts';
import type { DeviceStatus } from '../devices/device-status.ts';
import { isPlainObject, type JsonObject } from '../json.ts';
import { unturned } from '../text/unturned.ts';
import { type DeviceCaps, readCaps } from './device-caps.ts';

export const awayReasons = ['quit', 'update', 'session-end'] as const;
const relations = ['ceo', 'employee', 'colleague'] as const;

export const deviceKinds = ['pc', 'phone', 'browser'] as const;

export type DeviceKind = (typeof deviceKinds)[number];
export type AwayReason = (typeof awayReasons)[number];

interface Away {
  reason: AwayReason;
  at: number;
}

/** How another PC stands to this one. Phones and browsers are read without it: whose they are, `user` tells. */
export interface PcRelation {
  /** The member it belongs to. */
  personId?: string;
  /** "employee": it is the company owner's and this PC a member's; "colleague": both are members'. */
  joinedAs?: (typeof relations)[number];
  away?: Away;
}

export interface Device extends PcRelation {
  id: string;
  name: string;
  kind: DeviceKind;
  role: 'home' | 'client';
  fingerprint: string;
  /** The raw Ed25519 key in base64url. */
  publicKey?: string;
  addresses: string[];
  caps: DeviceCaps;
  status: DeviceStatus;
  self: boolean;
  n?: number;
  /** The number of its person. The person's own devices have that of the one that is `self`. */
  user?: number;
  /** The number of the device that brought it in. */
  addedBy?: number;
  commOnly?: true;
  pairedAt?: number;
  /** When it was last there, which is now while it is online. Other PCs may have seen it since. */
  lastSeenAt?: number;
  revokedAt?: number;
}

export interface LinkStats {
  rttMs: number;
  slow?: true;
  offsetMs?: number;
  at: number;
}

/** What only one PC holds. */
export interface FilesMade {
  /** In the workspace. A file has its path there while that PC can be reached. */
  files: { name: string; path?: string }[];
  /** How many photos and other files of chats, tasks and the library. */
  stored: number;
  isThere: boolean;
}

/** Of the stored ones, while they are copied. */
export interface FilesCopied {
  left: number;
  /** What is left then could not be copied. */
  isOver: boolean;
  /** The disk here was too full for some of them. */
  noRoom?: true;
}

/** An agent whose PC is away goes on at another one. */
export interface Takeover {
  agentId: string;
  pcId: string;
  at: number;
}

interface AnyView extends Omit<Device, keyof PcRelation | 'kind' | 'publicKey'> {
  userName?: string;
  /** The entry of that person. `personId` names only whoever brought a member's PC along. */
  ownerId?: string;
  /** As this PC measured it. Of a phone or browser, only the PC that it is linked with knows anything new. */
  link?: LinkStats;
  /** The company lists it as this person's, who has yet to say that it is. */
  unclaimed?: true;
  /** How many of the company's changes it lacks at most, while it is away. */
  behind?: number;
  /** The kinds of shared records of which it can't store some, or this PC can't read them, again and again. */
  untaken?: string[];
  /** PCs that it removed, and that their person may still have. `owner`: whose they are, when not this person's. */
  disputed?: { id: string; name: string; owner?: string }[];
  /** Another device has renamed it of late: what it was called here before. */
  former?: { name: string; until: number };
  /** On a member's PC: somebody else's, and only listed here. */
  ofCompany?: true;
}

export interface PcView extends AnyView, PcRelation {
  kind: 'pc';
  /** It is linked only for its update, to `version` or newer. */
  outdated?: { version?: string };
  /** It links with this PC only for the update of this one. */
  findsUsOutdated?: true;
  /** While it is away: which of its agents go on without it. */
  takeovers?: Takeover[];
  /** A PC of the firm, and this one that of a person who works there, also once they lead it. */
  ofFirm?: true;
}

/** `isOwnDevice` tells whose it is. */
interface ClientView extends AnyView {
  kind: 'phone' | 'browser';
  /** The one that asks for the list. */
  asks?: true;
}

/** A device as pages show it. */
export type DeviceView = PcView | ClientView;

export function deviceFromRow(row: Row): Device {
  const device: Device = {
    id: String(row.id),
    name: unturned(row.name),
    kind: row.kind as DeviceKind,
    role: row.role as Device['role'],
    fingerprint: String(row.fingerprint),
    publicKey: row.public_key ? String(row.public_key) : undefined,
    addresses: jsonList<string>(row.addresses),
    caps: readCaps(jsonObject<JsonObject>(row.caps) ?? {}),
    status: row.status as DeviceStatus,
    self: intToBool(row.self),
    n: numberOrUndefined(row.n),
    user: numberOrUndefined(row.user_n),
    addedBy: numberOrUndefined(row.added_by),
    commOnly: intToBool(row.comm_only) || undefined,
    pairedAt: numberOrUndefined(row.paired_at),
    lastSeenAt: numberOrUndefined(row.last_seen_at),
    revokedAt: numberOrUndefined(row.revoked_at),
  } satisfies EachField<Omit<Device, keyof PcRelation>>;
  return dropUndefined(isOtherPc(device) ? { ...device, ...relationFromAllow(row.allow) } : device);
}

export function isOtherPc(device: Pick<Device, 'kind' | 'self'>): boolean {
  return device.kind === 'pc' && !device.self;
}

export type LinkablePhone = Device & { publicKey: string };

/** A phone whose app links with this PC by a key of its own, as against one that only opens the web app. */
export function isLinkablePhone(device: Device | undefined): device is LinkablePhone {
  if (!device?.publicKey || device.kind !== 'phone' || device.self) return false;
  return device.revokedAt === undefined && device.status !== 'revoked';
}

/** Whether it belongs to the person at `self`. Of phones and browsers, nothing else tells. */
export function isOwnDevice(device: Pick<Device, 'user'> | undefined, self: Pick<Device, 'user'> | undefined): boolean {
  return device?.user !== undefined && device.user === self?.user;
}

export function relationFromAllow(column: unknown): PcRelation {
  const { personId, joinedAs, away } = jsonObject<JsonObject>(column) ?? {};
  return {
    personId: typeof personId === 'string' && personId ? personId : undefined,
    joinedAs: relations.find((relation) => relation === joinedAs),
    away: isPlainObject(away) && Number.isFinite(away.at) ? awayRecord(away, Number(away.at)) : undefined,
  } satisfies EachField<PcRelation>;
}

/** What to keep of a goodbye that arrived at `at`; nothing for any other reason than going away for a while. */
export function awayRecord(params: unknown, at: number): Away | undefined {
  const reason = awayReasons.find((known) => isPlainObject(params) && params.reason === known);
  return reason && { reason, at };
}

/** The form that events and replies carry. */
export function withoutPublicKey({ publicKey: _, ...device }: Device): Omit<Device, 'publicKey'> {
  return device;
}
