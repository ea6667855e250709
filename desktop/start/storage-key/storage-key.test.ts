import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { copyKeychainKey, type KeyCopy } from './copy-keychain-key.ts';
import { recordedKeyName } from './find-key-name.ts';

const bundle = '/Applications/Tamsel.app';
const app = {
  appDir: `${bundle}/Contents/Resources/app`,
  executable: `${bundle}/Contents/MacOS/Tamsel`,
  team: 'TEAM123456',
};

test.each<[string, Partial<typeof app>, signed: number, helper: { code: number; timedOut?: boolean }, KeyCopy]>([
  ['gives its key', {}, 0, { code: 0 }, 'copied'],
  ['refuses', {}, 0, { code: 2 }, 'denied'],
  ['gets no answer', {}, 0, { code: 1, timedOut: true }, 'denied'],
  ['has no such key', {}, 0, { code: 3 }, 'unavailable'],
  ['does not know the signer', {}, 1, { code: 0 }, 'unavailable'],
  ['runs an app that is not packed', { appDir: '/src/dist' }, 0, { code: 0 }, 'unavailable'],
])('a keychain that %s', async (_, change, signed, helper, outcome) => {
  const run = async (program: string) => ({
    stdout: '',
    stderr: '',
    ...(program.endsWith('codesign') ? { code: signed } : helper),
  });
  expect(await copyKeychainKey({ ...app, ...change }, run)).toBe(outcome);
});

test.each<[recorded: string, copy: KeyCopy | undefined, name: unknown, isKept: boolean]>([
  ['Other\n', 'copied', 'Other', true],
  ['Tamsel', undefined, undefined, true],
  ['x'.repeat(129), undefined, undefined, true],
  ['Two\nlines', undefined, undefined, true],
  ['Orvanta', undefined, 'Orvanta', true],
  ['Orvanta', 'unavailable', 'Orvanta', true],
  ['Orvanta', 'denied', { denied: true }, true],
  ['Orvanta', 'copied', undefined, false],
])('the key recorded under %j, with a copy that is %s', async (recorded, copy, name, isKept) => {
  const dataDir = tempFolder();
  const file = join(dataDir, 'keyring-name');
  writeFileSync(file, recorded);
  expect(await recordedKeyName(dataDir, copy && (async () => copy))).toEqual(name);
  expect(existsSync(file)).toBe(isKept);
});
