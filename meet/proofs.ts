// Checks what devices sign, with none of the runtime's code: what both agree on, a meeting server elsewhere does too.
import { createHash, createPublicKey, verify } from 'node:crypto';
import { luhnDigit } from '../common/devices/pair-code.ts';
import { sha256Hex } from '../machine/encodings.ts';

/** Devices are told of each other's keys and signatures, so nothing long may pass for one. */
const maxSignature = 128;

export type Fields = Record<string, unknown>;

export interface Cert {
  company: string;
  device: number;
  user: number;
  key: string;
  sig: string;
}

export function isSigned(key: unknown, text: string, signature: unknown): boolean {
  if (!isKeyText(key) || !isSignature(signature)) return false;
  try {
    const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: key }, format: 'jwk' });
    return verify(null, Buffer.from(text), publicKey, Buffer.from(signature, 'base64url'));
  } catch {
    return false;
  }
}

export function isSignature(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxSignature;
}

/** 32 bytes as text. */
export function isKeyText(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{43}$/.test(value);
}

export function fingerprintOf(key: string): string {
  return sha256Hex(Buffer.from(key, 'base64url'));
}

/** What the device with this key shows, with nothing long in it. */
export function readCert(value: unknown, key: string): Cert | undefined {
  const { company, device, user, key: certified, sig } = (value ?? {}) as Partial<Cert>;
  const isWhole = certified === key && isKeyText(company) && isSignature(sig);
  return isWhole && typeof device === 'number' && typeof user === 'number'
    ? { company, device, user, key, sig }
    : undefined;
}

/** Its company has signed it. */
export function isCertified({ company, device, user, key, sig }: Cert): boolean {
  return isSigned(company, `ot-cert-v1|${company}|${device}|${user}|${key}`, sig);
}

/** Of a company, or of a key that waits to be woken. */
export function codeOfKey(key: string): string {
  return code(`ot-remote-id-v1|${fingerprintOf(key)}`);
}

export function codeOfUser(company: string, user: number): string {
  return code(`ot-personal-id-v1|${company}|${user}`);
}

function code(text: string): string {
  const [a = 0, b = 0, c = 0, d = 0, e = 0] = createHash('sha256').update(text).digest();
  const number = (((a * 256 + b) * 256 + c) * 256 + d) * 4 + (e % 4);
  const digits = String(number).padStart(10, '0').slice(-8);
  return `${digits}${luhnDigit(digits)}`;
}
