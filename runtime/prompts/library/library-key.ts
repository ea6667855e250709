import { createPrivateKey, sign } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { asObject, asText } from '../../../common/json.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { newKeyPair, rawPrivateKey, rawPublicKey } from '../../storage/devices/keys.ts';

/** What the company signs with, so that the library can tell companies apart. The private half never leaves this file. */
interface LibraryKey {
  pub: string;
  /** The short form, which the catalogue shows as an entry's owner. */
  key16: string;
  sign(text: string): string;
}

interface KeyPair {
  x: string;
  d: string;
}

type Keeping = Pick<Services, 'kv' | 'host' | 'clock'>;

const namespace = 'library';

/**
 * The desktop app and the headless runtime cannot open each other's seals. So a key that does not open is kept as
 * "key.previous" beside the new one, and wins again wherever it opens.
 */
export async function libraryKey(services: Keeping): Promise<LibraryKey> {
  const { kv, host, clock } = services;
  const stored = kv.get(namespace, 'key');
  const previous = await openPair(services, kv.get(namespace, 'key.previous'));
  if (previous) return keyOf(previous);
  const opened = await openPair(services, stored);
  if (opened && !asObject(stored).d) return keyOf(opened);

  const pair = opened ?? newPair();
  const cipher = Buffer.from(await host.encrypt(pair.d)).toString('base64');
  // Another first signal has made the key meanwhile.
  if (JSON.stringify(kv.get(namespace, 'key')) !== JSON.stringify(stored)) return libraryKey(services);
  if (!opened && asObject(stored).cipher) kv.insert(namespace, 'key.previous', stored, clock.now());
  kv.set(namespace, 'key', { x: pair.x, cipher }, clock.now());
  return keyOf(pair);
}

/** An older value holds `d` itself. */
async function openPair({ host }: Keeping, stored: unknown): Promise<KeyPair | undefined> {
  const { x, d, cipher } = asObject(stored);
  const secret = typeof cipher === 'string' ? await host.decrypt(Buffer.from(cipher, 'base64')).catch(() => '') : d;
  const pair = { x: asText(x), d: asText(secret) };
  return Object.values(pair).every((half) => attempt(() => fromBase64Url(half))?.length === 32) ? pair : undefined;
}

function newPair(): KeyPair {
  const { publicKey, privateKey } = newKeyPair();
  return { x: toBase64Url(rawPublicKey(publicKey)), d: toBase64Url(rawPrivateKey(privateKey)) };
}

function keyOf(pair: KeyPair): LibraryKey {
  const privateKey = createPrivateKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', ...pair } });
  const publicBytes = Buffer.from(pair.x, 'base64url');
  return {
    pub: publicBytes.toString('base64'),
    key16: sha256Hex(publicBytes).slice(0, 16),
    sign: (text) => sign(null, Buffer.from(text), privateKey).toString('base64'),
  };
}
