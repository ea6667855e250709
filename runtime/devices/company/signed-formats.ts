// What devices of a company sign for each other. A reader gives the record with the fields it keeps, which are those that
// the signature covers, or nothing.
import { canonicalJson } from '../../../common/canonical-json.ts';
import { dropUndefined, eachField } from '../../../common/columns.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { DeviceEntry, UserEntry, UserKind } from '../../../common/records/numbers.ts';
import { isPersonRole, type PersonRole } from '../../../common/records/person.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import { fromBase64Url } from '../../../machine/encodings.ts';
import { verifySignature } from '../../storage/devices/keys.ts';
import { isPublicKey } from '../mesh/device-info.ts';

/** Proves that a device belongs to the company, and gives it no right. */
export interface DeviceCert {
  company: string;
  device: number;
  user: number;
  key: string;
  sig: string;
}

export interface DeviceRow {
  n: number;
  user: number;
  kind: DeviceEntry['kind'];
  name: string;
  key: string;
  ref: string;
  addedAt: number;
  addedBy?: number;
  commOnly?: true;
  token?: string;
}

export interface UserRow {
  n: number;
  kind: UserKind;
  name: string;
  role: PersonRole;
  ref: string;
  manager?: number;
  title?: string;
  addedAt?: number;
}

/** The word of one device that another belongs to the company. */
export interface SignedDeviceRow {
  device: DeviceRow;
  user?: UserRow;
  by: string;
  sig: string;
}

export interface DeviceRemoval {
  key: string;
  at: number;
  by: string;
  sig: string;
  /** The keys of those that the removed device had brought in and that stay, signed by themselves: older PCs know none. */
  kept?: string[];
  keptSig?: string;
}

const deviceKinds = ['pc', 'phone', 'web'] as const;
const maxNumber = 999_999_999;
const maxUserName = 80;
const maxRefChars = 128;
const signatureChars = 86;
const maxKept = 1000;

export function certText({ company, device, user, key }: Omit<DeviceCert, 'sig'>): string {
  return `ot-cert-v1|${[company, device, user, key].join('|')}`;
}

export function rowText({ device, user = undefined, by }: Omit<SignedDeviceRow, 'sig'>): string {
  return `ot-row-v1|${canonicalJson({ device, user: user ?? null })}|${by}`;
}

export function removalText({ key, at, by }: Omit<DeviceRemoval, 'sig'>): string {
  return `ot-removed-v1|${[key, at, by].join('|')}`;
}

export function keptText({ key, at, by, kept = [] }: Omit<DeviceRemoval, 'sig'>): string {
  return `ot-kept-v1|${[key, at, by, kept.join()].join('|')}`;
}

export function readDeviceCert(value: unknown, expectedKey?: string): DeviceCert | undefined {
  if (!isPlainObject(value)) return undefined;
  const { company, device, user, key, sig } = value;
  if (!isPublicKey(company) || !isPublicKey(key) || !isNumber(device) || !isNumber(user)) return undefined;
  const cert = { company, device, user, key };
  const isMeant = expectedKey === undefined || key === expectedKey;
  return isMeant && isSigned(company, certText(cert), sig) ? { ...cert, sig } : undefined;
}

export function readSignedRow(value: unknown): SignedDeviceRow | undefined {
  if (!isPlainObject(value)) return undefined;
  const { by, sig } = value;
  const device = readDeviceRow(value.device);
  const user = value.user === undefined || value.user === null ? undefined : readUserRow(value.user);
  const hasBadUser = Boolean(value.user) && user?.n !== device?.user;
  if (!isPublicKey(by) || !device || hasBadUser) return undefined;
  const row: Omit<SignedDeviceRow, 'sig'> = eachField({ device, user, by });
  return isSigned(by, rowText(row), sig) ? { ...row, sig } : undefined;
}

export function readRemoval(value: unknown): DeviceRemoval | undefined {
  if (!isPlainObject(value)) return undefined;
  const { key, at, by, sig } = value;
  if (!isPublicKey(key) || !isPublicKey(by) || !isTime(at)) return undefined;
  const removal = { key, at, by };
  if (!isSigned(by, removalText(removal), sig)) return undefined;
  const kept = Array.isArray(value.kept) ? value.kept.slice(0, maxKept).filter(isPublicKey) : [];
  const { keptSig } = value;
  const isWhole = isSigned(by, keptText({ ...removal, kept }), keptSig);
  return { ...removal, sig, ...(isWhole && { kept, keptSig }) };
}

export function readDeviceRow(value: unknown): DeviceRow | undefined {
  if (!isPlainObject(value)) return undefined;
  const { n, user, name, key, ref, addedAt, addedBy, commOnly, token } = value;
  const kind = deviceKinds.find((known) => known === value.kind);
  const isWhole =
    isNumber(n) &&
    isNumber(user) &&
    kind !== undefined &&
    isTextUpTo(name, maxDeviceName) &&
    isPublicKey(key) &&
    typeof ref === 'string' &&
    /^dev_[0-9a-z]{10,40}$/.test(ref) &&
    isTime(addedAt) &&
    (addedBy === undefined || isNumber(addedBy)) &&
    (token === undefined || (typeof token === 'string' && /^[0-9a-f]{64}$/.test(token)));
  if (!isWhole) return undefined;
  return dropUndefined({
    n,
    user,
    kind,
    name,
    key,
    ref,
    addedAt,
    addedBy,
    commOnly: commOnly === true || undefined,
    token,
  });
}

export function readUserRow(value: unknown): UserRow | undefined {
  if (!isPlainObject(value)) return undefined;
  const { n, kind, name, role, ref, manager, title, addedAt } = value;
  const isWhole =
    isNumber(n) &&
    (kind === 'human' || kind === 'ai') &&
    isTextUpTo(name, maxUserName) &&
    isPersonRole(role) &&
    isTextUpTo(ref, maxRefChars) &&
    (manager === undefined || isNumber(manager)) &&
    (title === undefined || typeof title === 'string');
  if (!isWhole) return undefined;
  const shownTitle = title?.slice(0, maxUserName) || undefined;
  return dropUndefined({
    n,
    kind,
    name,
    role,
    ref,
    manager,
    title: shownTitle,
    addedAt: isTime(addedAt) ? addedAt : undefined,
  });
}

export function deviceRowOf({ n, user, kind, name, key, ref, addedAt, addedBy, commOnly }: DeviceEntry): DeviceRow {
  return eachField({
    n,
    user,
    kind,
    key,
    ref,
    addedAt,
    addedBy,
    name: name.slice(0, maxDeviceName) || 'Device',
    commOnly: commOnly || undefined,
    token: undefined,
  });
}

/** The title comes with the first list. */
export function userRowOf({ n, kind, name, role, ref, manager, addedAt }: UserEntry): UserRow {
  const shownName = name.slice(0, maxUserName) || `User ${n}`;
  return eachField({ n, kind, role, ref, manager, addedAt, name: shownName, title: undefined });
}

function isSigned(key: string, text: string, sig: unknown): sig is string {
  if (typeof sig !== 'string' || sig.length !== signatureChars || !/^[\w-]+$/.test(sig)) return false;
  return verifySignature(fromBase64Url(key), Buffer.from(text), fromBase64Url(sig));
}

function isNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= maxNumber;
}

function isTime(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isTextUpTo(value: unknown, maxChars: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxChars;
}
