import type { KeyObject } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { HostAdapter } from '../../common/desktop/host-adapter.ts';
import type { JsonObject } from '../../common/json.ts';
import { fromBase64Url, toBase64Url } from '../../machine/encodings.ts';
import { exportPrivateKey, importPrivateKey, newKeyPair, rawPublicKey } from '../storage/devices/keys.ts';
import { runtimeKeyFile } from '../storage/host/runtime-key.ts';
import { IdentityKeyUnavailable } from './identity-key-unavailable.ts';

/** This PC's key in the clear, and the record in which it rests sealed by the host. */
export interface DeviceKey {
  deviceId: string;
  publicKey: Uint8Array;
  privateKey: KeyObject;
  /** By which pages know this runtime. It stays as they know it when the PC gets another key. */
  pagesKey: KeyObject;
  record: JsonObject;
}

/** Nothing when the key is lost; fails when it only belongs to the other kind of host. */
export async function openSealedKey(host: HostAdapter, record: JsonObject): Promise<DeviceKey | undefined> {
  const { deviceId, publicKey, privateCipher, keyHost } = record;
  if (keyHost && keyHost !== host.keyHost && !host.opensHeadless) throw new IdentityKeyUnavailable({ wrongHost: true });
  if (typeof deviceId !== 'string' || typeof publicKey !== 'string' || typeof privateCipher !== 'string') {
    return undefined;
  }
  try {
    const open = async (cipher: string) => importPrivateKey(await host.decrypt(Buffer.from(cipher, 'base64')));
    const privateKey = await open(privateCipher);
    const { pagesCipher } = record;
    const pagesKey = typeof pagesCipher === 'string' ? await open(pagesCipher).catch(() => privateKey) : privateKey;
    const keys = { publicKey: fromBase64Url(publicKey), privateKey, pagesKey };
    return { deviceId, ...keys, record: { ...record, keyHost: host.keyHost } };
  } catch (cause) {
    const sealedHeadless = host.keyHost === 'desktop' && existsSync(runtimeKeyFile(host.app.dataDir));
    if (sealedHeadless) throw new IdentityKeyUnavailable({ wrongHost: true, cause });
    return undefined;
  }
}

/** With `verify` the host must also open what it sealed: one that cannot would replace the key at every start. */
export async function newSealedKey(host: HostAdapter, deviceId: string, verify: boolean): Promise<DeviceKey> {
  try {
    const pair = newKeyPair();
    const publicKey = rawPublicKey(pair.publicKey);
    const text = exportPrivateKey(pair.privateKey);
    const sealed = await host.encrypt(text);
    if (verify && (await host.decrypt(sealed)) !== text) throw new Error('The sealed key does not open as itself.');
    const privateCipher = Buffer.from(sealed).toString('base64');
    const record = { deviceId, publicKey: toBase64Url(publicKey), privateCipher, keyHost: host.keyHost };
    return { deviceId, publicKey, privateKey: pair.privateKey, pagesKey: pair.privateKey, record };
  } catch (cause) {
    throw new IdentityKeyUnavailable({ cause });
  }
}
