import { existsSync, rmSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { databaseFile } from '../data-paths.ts';
import { loadRuntimeKey, markAsAppsOwn, readRuntimeKey, runtimeKeyFile, sealedKeyFile } from './runtime-key.ts';
import { seal, unseal } from './seal.ts';

export type Seals = Pick<HostAdapter, 'keyHost' | 'encrypt' | 'decrypt' | 'opensHeadless' | 'keyInFile'>;

/**
 * A company without a keyring, in the desktop app: as the headless runtime opens it. Nothing when its key is in a
 * keyring that does not answer now. A keyring that is only shut keeps the keys of a new company.
 */
export function sealsWithoutKeyring(dataDir: string, isShut: boolean): Seals | undefined {
  const mayMakeKey = !isShut && !existsSync(databaseFile({ data: dataDir }));
  if (existsSync(sealedKeyFile(dataDir)) || !(mayMakeKey || existsSync(runtimeKeyFile(dataDir)))) return undefined;
  const key = loadRuntimeKey(dataDir);
  return {
    keyHost: 'node',
    keyInFile: !isShut,
    encrypt: async (text) => seal(key, text),
    decrypt: async (sealed) => unseal(key, sealed),
  };
}

/**
 * Seals with the system's keyring. What a headless runtime sealed here before still opens, since the keyring takes its
 * key in: the key goes from the folder once its sealed copy has been seen to open.
 */
export async function keyringSeals(dataDir: string, keyring: Seals): Promise<Seals> {
  const keys = await takeKeysIn(dataDir, keyring);
  if (keys.length === 0) return keyring;
  return {
    ...keyring,
    opensHeadless: true,
    async decrypt(sealed, deadlineMs) {
      for (const key of keys) {
        const text = attempt(() => unseal(key, sealed));
        if (text !== undefined) return text;
      }
      return keyring.decrypt(sealed, deadlineMs);
    },
  };
}

async function takeKeysIn(dataDir: string, keyring: Seals): Promise<Buffer[]> {
  const file = sealedKeyFile(dataDir);
  const open = async (text: string) => (await keyring.decrypt(Buffer.from(text, 'base64'))).split('\n');
  let keys = existsSync(file) ? await open(readFileSync(file, 'utf8')) : [];
  const found = readRuntimeKey(dataDir)?.toString('base64');
  if (found && !keys.includes(found)) {
    keys = [...keys, found];
    const sealed = Buffer.from(await keyring.encrypt(keys.join('\n'))).toString('base64');
    if (!(await open(sealed)).includes(found)) throw new Error('The keyring does not open what it sealed.');
    writeFileAtomic(file, sealed);
  }
  markAsAppsOwn(dataDir);
  if (found) rmSync(runtimeKeyFile(dataDir));
  return keys.map((key) => Buffer.from(key, 'base64'));
}
