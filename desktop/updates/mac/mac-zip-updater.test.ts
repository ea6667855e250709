import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { UpdaterEvent } from '../updater.ts';
import { macZipBlocker, settleMacUpdate } from './mac-install.ts';
import { MacZipUpdater } from './mac-zip-updater.ts';
import type { RunProgram } from './run-program.ts';

interface Played {
  apps?: string[];
  id?: string;
  version?: string;
  signer?: number;
  folder?: string;
  args?: string[];
}

function setUp(played: Played = {}) {
  const {
    apps = ['Tamsel.app'],
    id = 'tamsel',
    version = '2.0.0',
    signer = 0,
    folder = tempFolder(),
    args = [],
  } = played;
  const [bundle, cacheDir] = [join(folder, 'Tamsel.app'), join(folder, 'cache')];
  mkdirSync(bundle, { recursive: true });
  writeFileSync(join(bundle, 'version'), '1.0.0');
  const events: UpdaterEvent[] = [];
  const calls: string[][] = [];
  const helper: { args: string[] } = { args: [] };
  const run: RunProgram = async (program, given) => {
    calls.push([program, ...given]);
    const answer = (stdout = '', code = 0) => ({ code, stdout, stderr: '' });
    if (program === 'ditto') {
      for (const app of apps) {
        mkdirSync(join(given[3] ?? '', app));
        writeFileSync(join(given[3] ?? '', app, 'version'), version);
      }
    }
    if (given.includes('--test-requirement')) return answer('', signer);
    if (given[1] === 'Print :CFBundleShortVersionString') return answer(`${version}\n`);
    if (given[1] === 'Print :CFBundleIdentifier') return answer(given[2]?.startsWith(bundle) ? 'tamsel' : id);
    return answer();
  };
  let downloads = 0;
  const updater = new MacZipUpdater({
    inner: {
      on() {},
      emit: (event) => void events.push(event),
      checkForUpdates: async () => {},
      release: { version: '2.0.0', files: [{ url: 'tamsel-mac-arm64.zip', sha512: 'sum', size: 1 }] },
    },
    feed: 'https://releases.example',
    bundle,
    version: '1.0.0',
    pid: 2 ** 30,
    arch: 'arm64',
    cacheDir,
    team: 'ABCDE12345',
    args,
    run,
    spawnHelper: (args) => (helper.args = args),
    quit() {},
    fetchFile: async () => void downloads++,
  });
  return { updater, folder, bundle, cacheDir, events, calls, helper, downloads: () => downloads };
}

const versionAt = (app: string) => readFileSync(join(app, 'version'), 'utf8');

/** Runs the real script with played programs of macOS: an app is signed as long as its version is a number. */
function swap(args: string[], folder: string) {
  const tools = tempFolder();
  const play = (name: string, script: string) =>
    writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  play('open', `echo "$*" > ${folder}/opened`);
  play('codesign', 'for last; do :; done; grep -q "^[0-9]" "$last/version"');
  return spawnSync('/bin/sh', args, { env: { PATH: [tools, process.env.PATH].join(delimiter) } }).status;
}

test('a checked app waits beside the old one, which the script replaces and keeps for a while', async () => {
  const { updater, folder, bundle, cacheDir, events, helper, downloads } = setUp();
  await updater.downloadUpdate();
  await updater.downloadUpdate();
  expect([downloads(), events.map(({ type }) => type)]).toEqual([1, ['update-downloaded', 'update-downloaded']]);

  updater.quitAndInstall();
  swap(helper.args, folder);
  const previous = join(folder, '.ostrel-previous');
  expect([versionAt(bundle), versionAt(previous)]).toEqual(['2.0.0', '1.0.0']);
  expect(readFileSync(join(folder, 'opened'), 'utf8').trim()).toBe(bundle);
  expect(readdirSync(folder)).not.toContain('.ostrel-update');

  const trashed: string[] = [];
  const settle = () =>
    settleMacUpdate({
      bundle,
      version: '2.0.0',
      dataDir: folder,
      cacheDir,
      trash: async (path) => void trashed.push(path),
      log() {},
    });
  await settle();
  expect(trashed).toEqual([]);
  writeFileSync(join(folder, 'boot.json'), '{"phase":"stable","version":"2.0.0"}');
  await settle();
  expect(trashed).toEqual([previous]);
});

test('an app that was changed while it waited is not put into place', async () => {
  const { updater, folder, bundle, helper } = setUp();
  await updater.downloadUpdate();
  writeFileSync(join(folder, '.ostrel-update', 'Tamsel.app', 'version'), 'hostile');
  updater.quitAndInstall();
  expect(swap(helper.args, folder)).toBe(1);
  expect(versionAt(bundle)).toBe('1.0.0');
  expect(readFileSync(join(folder, 'opened'), 'utf8').trim()).toBe(bundle);
});

test('companies that fetch the update at the same time leave each other their copies', async () => {
  const first = setUp();
  const second = setUp({ folder: first.folder, args: ['--company=c'], version: '1.9.0' });
  await first.updater.downloadUpdate();
  await expect(second.updater.downloadUpdate()).rejects.toMatchObject({ code: 'ERR_UPDATE_VERSION' });
  first.updater.quitAndInstall();
  expect(first.helper.args).toContain(join(first.folder, '.ostrel-update', 'Tamsel.app'));
});

test.each([
  [{ apps: ['A.app', 'B.app'] }, 'ERR_UPDATE_BUNDLE'],
  [{ id: 'other' }, 'ERR_UPDATE_BUNDLE_ID'],
  [{ version: '1.9.0' }, 'ERR_UPDATE_VERSION'],
  [{ signer: 3 }, 'ERR_UPDATE_SIGNER'],
])('%o is refused, and from then on the person installs by hand', async (zip, code) => {
  const { updater, folder, cacheDir, events } = setUp(zip);
  await expect(updater.downloadUpdate()).rejects.toMatchObject({ code });
  expect(events).toEqual([{ type: 'manual-only' }]);
  expect(readFileSync(join(cacheDir, 'self-update-failed'), 'utf8')).toBe('1.0.0\n');
  expect(existsSync(join(folder, '.ostrel-update'))).toBe(false);
});

test.each([
  [undefined, undefined, 'not an app bundle'],
  ['/private/AppTranslocation/1/Tamsel.app', undefined, 'translocated'],
  ['/Volumes/Tamsel/Tamsel.app', undefined, 'on a mounted volume'],
  ['/Applications/Tamsel.app', '1.0.0', 'failed before for this version'],
  ['/Applications/Tamsel.app', '0.9.0', undefined],
])('an app at %s that failed with %s: %s', (bundle, failed, reason) => {
  expect(macZipBlocker(bundle, '1.0.0', failed, () => true)).toBe(reason);
});
