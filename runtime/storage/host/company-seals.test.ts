import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { keyringSeals, type Seals, sealsWithoutKeyring } from './company-seals.ts';
import { HeadlessHost } from './headless-host.ts';
import { runtimeKeyFile } from './runtime-key.ts';
import { seal, unseal } from './seal.ts';

function playedKeyring(): Seals {
  const key = randomBytes(32);
  return {
    keyHost: 'desktop',
    encrypt: async (text) => seal(key, text),
    decrypt: async (sealed) => unseal(key, sealed),
  };
}

async function headlessCompany() {
  const dataDir = tempFolder();
  const start = () => new HeadlessHost({ dataDir, resourcesDir: dataDir, version: '1.0.0' });
  return { dataDir, start, sealed: await start().encrypt('gehëim') };
}

test('the keyring takes in the key of a headless company, whose secrets go on opening', async () => {
  const { dataDir, start, sealed } = await headlessCompany();
  const keyring = playedKeyring();
  const first = await keyringSeals(dataDir, keyring);
  const own = await first.encrypt('new');
  expect(readdirSync(dataDir)).toEqual(['Local State', 'runtime.key.sealed']);
  expect(start).toThrow(/opens in the Tamsel app/);
  const second = await keyringSeals(dataDir, keyring);
  expect([await second.decrypt(sealed), await second.decrypt(own), await keyring.decrypt(own)]).toEqual([
    'gehëim',
    'new',
    'new',
  ]);
  expect(sealsWithoutKeyring(dataDir, false)).toBeUndefined();
  await expect(keyringSeals(dataDir, playedKeyring())).rejects.toThrow();
});

test('the key stays in the folder while the keyring does not open what it sealed', async () => {
  const { dataDir, sealed } = await headlessCompany();
  const keyring = playedKeyring();
  const broken = { ...keyring, decrypt: async () => 'something else' };
  await expect(keyringSeals(dataDir, broken)).rejects.toThrow();
  expect(readdirSync(dataDir)).toEqual(['runtime.key']);
  expect(await (await keyringSeals(dataDir, keyring)).decrypt(sealed)).toBe('gehëim');
  expect(existsSync(runtimeKeyFile(dataDir))).toBe(false);
});

test('without a keyring a company opens by the key in its folder, and only a new one gets such a key', async () => {
  const { dataDir, sealed } = await headlessCompany();
  expect(await sealsWithoutKeyring(dataDir, true)?.decrypt(sealed)).toBe('gehëim');
  const fresh = tempFolder();
  expect([sealsWithoutKeyring(fresh, true), readdirSync(fresh)]).toEqual([undefined, []]);
  expect(sealsWithoutKeyring(fresh, false)).toMatchObject({ keyHost: 'node', keyInFile: true });
  const sealedElsewhere = tempFolder();
  writeFileSync(join(sealedElsewhere, 'ostrel.db'), '');
  expect([sealsWithoutKeyring(sealedElsewhere, false), readdirSync(sealedElsewhere)]).toEqual([
    undefined,
    ['ostrel.db'],
  ]);
});
