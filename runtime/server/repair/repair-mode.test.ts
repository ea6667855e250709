import { mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import type { RepairCode } from '../../../common/records/repair-state.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { FakeGitHub } from '../../../fakes/fake-github.ts';
import { FakeHost } from '../../../fakes/fake-host.ts';
import { copyFiles } from '../../../machine/companies/data-copies.ts';
import { emptyMachine } from '../../../tests/support/empty-machine.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { readZipEntry, zipEntries } from '../../media/documents/zip.ts';
import { writeCopyManifest } from '../../storage/data-file/copies/copy-manifests.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { BootState } from '../boot/boot-state.ts';
import { exportDataZip } from './export-data-zip.ts';
import { Releases, releaseAssetName } from './releases.ts';
import { RepairMode, type RepairOptions } from './repair-mode.ts';

const signal = new AbortController().signal;

/** A company with a damaged data file. The host can restart it, unless the options bring another one. */
function repairOf(code?: RepairCode, options: Partial<RepairOptions> = {}) {
  const dataDir = tempFolder();
  const clock = new ManualClock();
  const log = memoryLog();
  const restarts: number[] = [];
  const restart = async () => void restarts.push(clock.now());
  const repair = new RepairMode({
    dataDir,
    host: Object.assign(new FakeHost({ dataDir, resourcesDir: '/' }), { restart }),
    outside: emptyMachine(tempFolder()),
    journal: new BootState(dataDir, clock),
    log,
    clock,
    problem: code && { code, version: '1.0.0', at: 1, dataSchema: 120 },
    ...options,
  });
  onTestFinished(() => repair.stop());
  writeFileSync(databaseFile({ data: dataDir }), 'damaged');
  return { repair, dataDir, clock, log, restarts };
}

function addCopy(dataDir: string, id: string, schema: number): void {
  mkdirSync(join(dataDir, 'backups/pre-upgrade'), { recursive: true });
  writeFileSync(copyFiles(dataDir, id).data, `copy ${id}`);
  writeCopyManifest(dataDir, { id, appVersion: id, schema, bytes: 9, createdAt: schema });
}

describe('what the host or the problem does not allow is refused, and changes nothing', () => {
  const headless = { app: { executable: '/' }, openExternal: async () => {} } as unknown as HostAdapter;
  const restore = (repair: RepairMode) => repair.restore('old');
  test.each<[RepairCode | undefined, (repair: RepairMode, dataDir: string) => Promise<unknown>, string]>([
    [undefined, (repair) => repair.retry(), 'This works only on the repair screen.'],
    [undefined, (repair) => repair.releases(1, signal), 'This works only on the repair screen.'],
    ['crash_loop', (repair) => repair.retry(), 'Restart Tamsel to continue.'],
    ['keyring_locked', (repair) => repair.retry(), 'Opening Tamsel again is not available here.'],
    ['keyring_locked', restore, 'Set up the system keyring before restoring data.'],
    ['device_key_unavailable', restore, 'Restoring a copy does not recover the device identity key.'],
    ['disk_full', restore, 'The data is not damaged.'],
    ['data_unreadable', (repair) => repair.restore('gone'), 'This copy is no longer there.'],
    ['data_unreadable', (repair) => repair.restore('newer'), 'This copy is from a newer version of Tamsel'],
    ['data_unreadable', (repair, dir) => repair.startFresh(`${dir}/`), 'Confirm this company’s data folder first.'],
    ['data_unreadable', (repair, dir) => repair.startFresh(dir), 'Starting fresh here needs the desktop app.'],
    ['data_unreadable', (repair) => repair.exportData(signal), 'Exporting here needs the desktop app.'],
    ['data_unreadable', (repair) => repair.download(null, true), 'Choose a Tamsel version.'],
    ['data_unreadable', (repair) => repair.download(null, false), 'names no release page'],
  ])('%s, %s', async (code, act, refusal) => {
    const { repair, dataDir } = repairOf(code, { host: headless });
    addCopy(dataDir, 'old', 100);
    addCopy(dataDir, 'newer', currentSchema + 1);
    await expect(act(repair, dataDir)).rejects.toThrow(refusal);
    expect(readFileSync(databaseFile({ data: dataDir }), 'utf8')).toBe('damaged');
  });
});

test('a copy takes the place of the data, which stays beside it with that of one repair more', async () => {
  const { repair, dataDir, clock, restarts } = repairOf('data_unreadable');
  addCopy(dataDir, 'old', 100);
  writeFiles(dataDir, { 'ostrel.db-wal': 'journal' });
  const kept = await repair.restore('old');
  expect(
    [databaseFile({ data: dataDir }), databaseFile({ data: kept }), join(kept, 'ostrel.db-wal')].map(textOf),
  ).toEqual(['copy old', 'damaged', 'journal']);
  for (const pause of [0, 1000, 1000]) {
    clock.advance(pause);
    await repair.restore('old');
  }
  expect([restarts.length, readdirSync(dataDir).filter((name) => name.startsWith('before-repair-')).length]).toEqual([
    4, 2,
  ]);
});

test('one operation runs at a time, and a crash loop is tried again by itself twice an hour', async () => {
  const { repair, clock, log, restarts } = repairOf('crash_loop');
  const first = repair.retry();
  await expect(repair.retry()).rejects.toThrow('Already working on it.');
  await first;
  expect(repair.state().triesAgain).toBe(true);
  for (const _ of [1, 2, 3]) await repair.autoRetry();
  expect([restarts.length, log.problems()]).toEqual([3, [expect.stringContaining('no further retry')]]);
  expect(repair.state().triesAgain).toBeUndefined();
  clock.advance(hourMs);
  await repair.autoRetry();
  expect(restarts.length).toBe(4);
});

test('releases are listed by page, and lead to the file for this PC or to their page', async () => {
  const github = new FakeGitHub();
  const env = {
    TAMSEL_GITHUB_API: await github.listen(),
    TAMSEL_GITHUB_REPOSITORY: 'maker/app',
    TAMSEL_GITHUB_WEB: 'https://hub',
  };
  onTestFinished(() => github.close());
  const asset = 'tamsel-linux-x64.deb';
  const releases = new Releases(emptyMachine(tempFolder(), env), asset);
  github.releases = [
    [
      { tag_name: 'v1.2.0-beta.1', prerelease: true, assets: [{ name: asset, state: 'new' }] },
      { tag_name: 'v1.1.0', assets: [{ name: asset, state: 'uploaded' }] },
      { tag_name: '1.0.0' },
      { tag_name: 'v1.0' },
      { tag_name: 'v1.0.0', draft: true },
    ],
    [],
  ];
  expect([await releases.listReleases(1, signal), await releases.listReleases(2, signal)]).toEqual([
    {
      versions: [
        { version: '1.2.0-beta.1', prerelease: true, downloadable: false },
        { version: '1.1.0', prerelease: false, downloadable: true },
      ],
      more: true,
    },
    { versions: [], more: false },
  ]);
  for (const page of [0, 1.5, 1001])
    await expect(releases.listReleases(page, signal)).rejects.toThrow('Choose a release list page.');
  github.close();
  await expect(releases.listReleases(1, signal)).rejects.toThrow('Could not load versions.');
  expect([
    releases.releaseAddress(null, false),
    releases.releaseAddress('1.1.0', false),
    releases.releaseAddress('1.1.0', true),
  ]).toEqual([
    'https://hub/maker/app/releases',
    'https://hub/maker/app/releases/tag/v1.1.0',
    `https://hub/maker/app/releases/download/v1.1.0/${asset}`,
  ]);
  expect(() => releases.releaseAddress('1.1.0/../../other', true)).toThrow('Choose a Tamsel version.');
  const machines = [
    ['win32', 'x64'],
    ['win32', 'arm64'],
    ['darwin', 'arm64'],
    ['linux', 'x64'],
    ['freebsd', 'x64'],
  ] as const;
  expect(machines.map(([platform, arch]) => releaseAssetName({ platform, arch, isDebInstall: false }))).toEqual([
    'tamsel-windows-x64.exe',
    undefined,
    'tamsel-mac-universal.dmg',
    'tamsel-linux-x64.AppImage',
    undefined,
  ]);
});

test('the data goes whole into one private ZIP file, or none is left', async () => {
  const { dataDir } = repairOf();
  writeFiles(dataDir, {
    'runtime.key': 'key',
    'memory/a.md': 'note',
    'logs/x': 'x',
    'runtime.lock': '',
    'window-state.json': '{}',
    'Partitions/p/Cache/x': 'x',
  });
  symlinkSync('/etc/passwd', join(dataDir, 'link'));
  const downloads = join(tempFolder(), 'Downloads');
  const { path, bytes } = await exportDataZip(dataDir, downloads, 1, signal);
  const zip = readFileSync(path);
  const entries = zipEntries(zip);
  expect([...entries.keys()].sort()).toEqual([
    'Partitions/',
    'Partitions/p/',
    'memory/',
    'memory/a.md',
    'ostrel.db',
    'runtime.key',
  ]);
  expect([readZipEntry(zip, entries.get('memory/a.md')!).toString(), zip.length]).toEqual(['note', bytes]);
  expect(statSync(path).mode & 0o777).toBe(0o600);

  await expect(exportDataZip(dataDir, join(dataDir, 'Downloads'), 1, signal)).rejects.toThrow('inside the data folder');
  await expect(exportDataZip(dataDir, downloads, 1, AbortSignal.abort())).rejects.toThrow();
  expect(readdirSync(downloads)).toEqual([basename(path)]);
});

test('a company behind a link is exported too, and of a failing disk all that it still gives', async () => {
  const { dataDir } = repairOf();
  writeFiles(dataDir, { 'memory/a.md': 'note', 'memory/b.md': 'lost' });
  const link = join(tempFolder(), 'link');
  symlinkSync(dataDir, link);
  const { open } = fs;
  const failing = (path: string, ...rest: []) =>
    path.endsWith('b.md') ? Promise.reject(Object.assign(new Error(), { code: 'EIO' })) : open(path, ...rest);
  Object.assign(fs, { open: failing });
  syncBuiltinESMExports();
  onTestFinished(() => {
    Object.assign(fs, { open });
    syncBuiltinESMExports();
  });
  const { path, unread } = await exportDataZip(link, join(tempFolder(), 'Downloads'), 1, signal);
  const zip = readFileSync(path);
  const texts = [...zipEntries(zip)].map(([name, entry]) => [name, `${readZipEntry(zip, entry)}`]);
  expect([unread, Object.fromEntries(texts)]).toEqual([
    1,
    { 'memory/': '', 'memory/a.md': 'note', 'memory/b.md': '', 'ostrel.db': 'damaged' },
  ]);
});

test('diagnostics name the problem and the last log lines, and no secret', async () => {
  const { repair, dataDir, clock } = repairOf('data_unreadable');
  addCopy(dataDir, '0.9.0-s100', 100);
  writeFiles(dataDir, {
    'logs/runtime.log': `${'x'.repeat(70_000)}cut\nfor ada@example.com with sk-${'a1'.repeat(20)}\n`,
  });
  const texts: string[] = [];
  for (let n = 0; n < 6; n++, clock.advance(1000)) texts.push(textOf((await repair.diagnostics()).path));
  expect(texts[0]).toContain('Start problem: data_unreadable (1970-01-01T00:00:00.001Z, version 1.0.0)');
  expect(texts[0]).toContain('  0.9.0-s100: version 0.9.0-s100, schema 100, 0.0 MB, ');
  expect(texts[0]).toContain('(last 200 lines):\nfor [email] with [key]\n');
  expect(readdirSync(join(dataDir, 'diagnostics')).length).toBe(5);
});

function textOf(path: string): string {
  return readFileSync(path, 'utf8');
}
