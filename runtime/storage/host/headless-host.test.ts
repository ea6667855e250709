import { lstatSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { addressOpener, HeadlessHost, pathOpener } from './headless-host.ts';

function dataFolder() {
  const dataDir = tempFolder();
  const start = () => new HeadlessHost({ dataDir, resourcesDir: dataDir, version: '1.0.0' });
  return { dataDir, keyFile: join(dataDir, 'runtime.key'), start };
}

test('a sealed value opens after a restart, and not when changed, cut short or under another key', async () => {
  const { keyFile, start } = dataFolder();
  const sealed = await start().encrypt('gehëim');
  const host = start();

  expect(await host.decrypt(sealed)).toBe('gehëim');
  expect(await host.encrypt('gehëim')).not.toEqual(sealed);
  expect(statSync(keyFile).mode & 0o777).toBe(0o600);
  for (const at of sealed.keys()) await expect(host.decrypt(sealed.with(at, sealed[at]! ^ 1))).rejects.toThrow();
  await expect(host.decrypt((await host.encrypt('')).subarray(0, 16))).rejects.toThrow();
  await expect(dataFolder().start().decrypt(sealed)).rejects.toThrow();
});

test('a key that cannot be read fails the start and stays where it is', () => {
  const { dataDir, keyFile, start } = dataFolder();
  // Unlike a file without permissions, a link to itself is unreadable for root too.
  symlinkSync(keyFile, keyFile);
  expect(start).toThrow(/ELOOP/);
  expect([readdirSync(dataDir), lstatSync(keyFile).isSymbolicLink()]).toEqual([['runtime.key'], true]);
});

test('a malformed key is set aside', () => {
  const { dataDir, keyFile, start } = dataFolder();
  writeFileSync(keyFile, 'too short');
  start();
  const contents = readdirSync(dataDir).map((file) => readFileSync(join(dataDir, file), 'utf8'));
  expect(contents).toEqual([expect.stringMatching(/^\S{43}=$/), 'too short']);
});

test("the desktop app's folder gets no key", () => {
  const { dataDir, start } = dataFolder();
  writeFileSync(join(dataDir, 'Local State'), '{}');
  expect(start).toThrow(/opens in the Tamsel app/);
  expect(readdirSync(dataDir)).toEqual(['Local State']);
});

test.each([
  [addressOpener, 'linux', 'mailto:a@x.test?subject=a b', 'xdg-open|mailto:a@x.test?subject=a%20b'],
  [addressOpener, 'darwin', 'HTTPS://x.test', 'open|https://x.test/'],
  [
    addressOpener,
    'win32',
    'http://x.test/"a',
    'D:\\Win\\System32\\rundll32.exe|D:\\Win\\System32\\url.dll,FileProtocolHandler|http://x.test/%22a',
  ],
  [addressOpener, 'win32', 'mailto:a@x.test', undefined],
  [addressOpener, 'linux', 'file:///bin/sh', undefined],
  [pathOpener, 'linux', '/a b', 'xdg-open|/a b'],
  [pathOpener, 'darwin', '--args', undefined],
  [pathOpener, 'win32', 'C:/a b/c', 'D:\\Win\\explorer.exe|"C:\\a b\\c"'],
  [pathOpener, 'win32', 'C:\\a" /root,x', undefined],
] as const)('%o on %s opens %s with %s', (openerOf, platform, target, command) => {
  const opener = openerOf(target, platform, { SystemRoot: 'D:\\Win' });
  expect(opener && [opener.command, ...opener.args].join('|')).toBe(command);
});
