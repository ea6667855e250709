import { isPlainObject } from '../../../common/json.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { exportPrivateKey, newKeyPair, rawPublicKey } from '../../storage/devices/keys.ts';

export interface WakeKey {
  pub: string;
  pkcs8: string;
}

const place = ['device', 'wake'] as const;

/**
 * By this key others find the helper that waits while the app is closed. It proves nothing else, and is not sealed: the
 * helper has no keychain.
 */
export function wakeKeyOf({ kv, clock }: Pick<Services, 'kv' | 'clock'>): WakeKey {
  const stored = kv.get(...place);
  if (isPlainObject(stored) && typeof stored.pub === 'string' && typeof stored.pkcs8 === 'string')
    return { pub: stored.pub, pkcs8: stored.pkcs8 };
  const { publicKey, privateKey } = newKeyPair();
  const key = { pub: toBase64Url(rawPublicKey(publicKey)), pkcs8: exportPrivateKey(privateKey) };
  kv.set(...place, key, clock.now());
  return key;
}
