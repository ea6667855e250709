import { createECDH } from 'node:crypto';
import { isPlainObject } from '../../../common/json.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import type { VapidPair } from './vapid.ts';

const namespace = 'pwa';
const storedKey = 'vapid';
const replacedKey = 'vapid-before-recovery';

/** Browsers subscribed under a key that this PC cannot open, so it neither signs nor makes a new one. */
export class PushKeyUnavailableError extends Error {
  override readonly name = 'PushKeyUnavailableError';

  constructor(options?: ErrorOptions) {
    const text =
      'This PC cannot open the web-push key. Open Tamsel under the original OS account with its secure storage unlocked.';
    super(text, options);
  }
}

type Needs = Pick<Services, 'db' | 'kv' | 'host' | 'clock' | 'log' | 'pcs'>;

/** As it is stored, if there is one yet. */
export function ownPushKey(kv: Services['kv']): { publicKey: string; privateCipher: string } | undefined {
  const stored = kv.get(namespace, storedKey);
  if (!isPlainObject(stored)) return undefined;
  const { publicKey, privateCipher } = stored;
  return typeof publicKey === 'string' && typeof privateCipher === 'string' ? { publicKey, privateCipher } : undefined;
}

/** This PC's own, made on first use. */
export async function loadVapidKey(services: Needs): Promise<VapidPair> {
  const { db, kv, host, clock, log } = services;
  const found = kv.get(namespace, storedKey);
  const stored = isPlainObject(found) ? found : undefined;
  if (stored) {
    const opened = await openPair(services, stored.publicKey, stored.privateCipher);
    if (opened) return opened;
    if (isRelied(services)) throw new PushKeyUnavailableError();
  }
  const pair = newPair();
  const privateCipher = await sealKey(host, pair.priv, stored !== undefined);
  const now = clock.now();
  db.tx(() => {
    if (stored) kv.set(namespace, replacedKey, [kv.get(namespace, replacedKey) ?? [], stored].flat(), now);
    kv.set(namespace, storedKey, { publicKey: pair.pub, privateCipher }, now);
  });
  if (stored) log.warn('web-push key replaced; no existing subscriptions or linked PCs');
  return pair;
}

export async function openPair(
  { host }: Pick<Services, 'host'>,
  pub: unknown,
  cipher: unknown,
): Promise<VapidPair | undefined> {
  if (typeof pub !== 'string' || typeof cipher !== 'string') return undefined;
  try {
    return { pub, priv: await host.decrypt(Buffer.from(cipher, 'base64')) };
  } catch {
    return undefined;
  }
}

function isRelied({ db, pcs }: Needs): boolean {
  return db.get('SELECT 1 FROM push_subscriptions') !== undefined || pcs.linked().length > 0;
}

function newPair(): VapidPair {
  const pair = createECDH('prime256v1');
  const pub = toBase64Url(pair.generateKeys());
  const priv = pair.getPrivateKey();
  // Without its leading zeros, a key in 256 would be too short to import.
  return { pub, priv: toBase64Url(Buffer.concat([Buffer.alloc(32 - priv.length), priv])) };
}

/** With `verify` the host must also open what it sealed: one that cannot would replace the key at every start. */
async function sealKey(host: Services['host'], text: string, verify: boolean): Promise<string> {
  try {
    const sealed = await host.encrypt(text);
    if (verify && (await host.decrypt(sealed)) !== text) throw new Error('The sealed key does not open as itself.');
    return Buffer.from(sealed).toString('base64');
  } catch (cause) {
    throw verify ? new PushKeyUnavailableError({ cause }) : cause;
  }
}
