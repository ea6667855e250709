import { attempt } from '../../../common/attempt.ts';
import { asText, isDeeperThan, isPlainObject } from '../../../common/json.ts';
import type { Device, DeviceKind } from '../../../common/records/device.ts';
import { type DeviceCaps, readCaps } from '../../../common/records/device-caps.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';

const publicKeyBytes = 32;
const maxAddresses = 8;
/** Of a longer list: to look at an address takes time. */
const maxRead = 8 * maxAddresses;
const maxAddressChars = 200;
const maxCapsDepth = 8;
const maxCapsChars = 64 * 1024;
const idPattern = /^dev_[0-9a-z]{10,40}$/;

/** How a device introduces itself while it is paired. */
export interface DeviceInfo {
  id: string;
  name: string;
  /** What it calls itself, once whoever accepted it has named it. */
  ownName?: string;
  kind: DeviceKind;
  /** Its public key. */
  pub: string;
  addresses: string[];
}

/** Other devices call a browser "web". */
const kinds: Record<string, DeviceKind> = { pc: 'pc', phone: 'phone', web: 'browser' };

export function readDeviceInfo(value: unknown): DeviceInfo | undefined {
  if (!isPlainObject(value)) return undefined;
  const { id, pub } = value;
  const name = asText(value.name).trim();
  const kind = Object.hasOwn(kinds, asText(value.kind)) ? kinds[asText(value.kind)] : undefined;
  if (!kind || typeof id !== 'string' || !idPattern.test(id) || !name || name.length > maxDeviceName) return undefined;
  if (!isPublicKey(pub)) return undefined;
  return { id, name, kind, pub, addresses: kind === 'pc' ? peerAddresses(value.addresses) : [] };
}

/** In its one spelling: a removed device must not come back under another. */
export function isPublicKey(text: unknown): text is string {
  const bytes = typeof text === 'string' ? attempt(() => fromBase64Url(text)) : undefined;
  return bytes?.length === publicKeyBytes && toBase64Url(bytes) === text;
}

export function peerAddresses(value: unknown): string[] {
  const addresses = Array.isArray(value) ? value.slice(0, maxRead).filter(isPeerAddress) : [];
  return [...new Set(addresses)].slice(0, maxAddresses);
}

/** As another PC tells them. */
export function toldCaps(value: unknown): DeviceCaps | undefined {
  const isKept =
    isPlainObject(value) && !isDeeperThan(value, maxCapsDepth) && JSON.stringify(value).length <= maxCapsChars;
  return isKept ? readCaps(value) : undefined;
}

/** The new ones, and one of the old in case they turn out wrong. */
export function mergedAddresses(told: unknown, { addresses }: Pick<Device, 'addresses'>): string[] {
  const [given, known] = [peerAddresses(told), peerAddresses(addresses)];
  if (given.length === 0) return known;
  return [...given, ...known.filter((address) => !given.includes(address)).slice(0, 1)].slice(0, maxAddresses);
}

/** A name that another device gave itself, fit to stand in a sentence. */
export function cleanDeviceName(name: unknown, maxChars = maxDeviceName): string {
  return asText(name)
    .normalize('NFC')
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}_]/gu, ' ')
    .replace(/[^\p{L}\p{M}\p{N}\s·.,'’()+-]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, maxChars)
    .trim();
}

function isPeerAddress(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > maxAddressChars) return false;
  const url = attempt(() => new URL(value));
  return url !== undefined && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}
