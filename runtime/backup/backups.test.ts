import { execFileSync } from 'node:child_process';
import fs, {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { dayMs } from '../../common/time/durations.ts';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { fingerprint, writeFiles } from '../../tests/support/folder-files.ts';
import { holdForTest } from '../../tests/support/held-file.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { restoreStatus } from '../rpc/backup/restore-status.ts';
import { currentSchema, writeSchemaVersion } from '../storage/data-file/schema-version.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { KvStore } from '../storage/kv-store.ts';
import { highestDeviceNumber } from '../storage/numbers/device-numbers.ts';
import { takeCounter } from '../storage/numbers/stamp-counters.ts';
import { checkBackup } from './check-backup.ts';
import { backUp, contentOf, withDatabase, writtenCompany } from './company.test-support.ts';
import { companyBackups } from './company-backups.ts';
import { copyTree } from './copy/copy-tree.ts';
import { applyStagedRestore } from './restore/apply-staged-restore.ts';
import { deleteSpareCopies, keptCopy } from './restore/kept-copy.ts';
import { stageRestore } from './restore/restore-marker.ts';
import { writeBackup } from './write-backup.ts';

const outside = () => join(tempFolder(), 'backup');

describe('a backup', () => {
  test('holds the company, and nothing of this PC or of half-written files', async () => {
    const paths = writtenCompany('x');
    const { data } = paths;
    writeFiles(data, {
      'runtime.lock': '',
      'runtime.key': 'x',
      'runtime.key.malformed-a1': 'x',
      'boot.json': '{}',
      'launcher.json': '{}',
      'window-state.json': '{}',
      'float-bar.json': '{}',
      'float-held/1.pcm': 'x',
      'logs/runtime.log': 'x',
      'Local Storage/leveldb/1': 'x',
      'declarative_rules.db-wal': 'x',
      'before-restore-2026-01-01-000000/settings.json': 'x',
      'agents/1.1.2/half.part': 'x',
      'blobs/tmp/upload': 'x',
    });
    // Reading the locked file under another name would lose the lock.
    holdForTest(join(data, 'runtime.lock'));
    linkSync(join(data, 'runtime.lock'), join(data, 'agents/1.1.2/lock.txt'));
    execFileSync('mkfifo', [join(data, 'agents/1.1.2/pipe')]);
    const otherDisk = join(tempFolder(), 'blobs');
    execFileSync('mv', [join(data, 'blobs'), otherDisk]);
    symlinkSync(otherDisk, join(data, 'blobs'));
    const { path, manifest } = await backUp(paths, outside());
    expect(readdirSync(path, { recursive: true }).sort()).toEqual([
      'agents',
      'agents/1.1.2',
      'agents/1.1.2/SYSTEM.md',
      'agents/1.1.2/notes',
      'agents/1.1.2/notes/plan.txt',
      'blobs',
      'blobs/ab',
      'blobs/ab/abcd',
      'contents.json',
      'manifest.json',
      'memory',
      'memory/company',
      'memory/company/rent.md',
      'ostrel.db',
      'secrets',
      'secrets/web.md',
      'settings.json',
      'workspace-agent-skills',
      'workspace-agent-skills/1.1.2',
      'workspace-agent-skills/1.1.2/own',
      'workspace-agent-skills/1.1.2/own/SKILL.md',
      'workspace-skills',
      'workspace-skills/bill',
      'workspace-skills/bill/SKILL.md',
    ]);
    expect(manifest).toMatchObject({ format: 'ostrel-backup', version: 3, schemaVersion: currentSchema, files: 9 });

    rmSync(otherDisk, { recursive: true });
    const withoutDisk = outside();
    await expect(backUp(paths, withoutDisk)).rejects.toThrow(`leads to ${otherDisk}, which is not there`);
    expect(existsSync(withoutDisk)).toBe(false);
    rmSync(paths.workspace, { recursive: true });
    await expect(backUp(paths, withoutDisk)).rejects.toThrow(`${paths.workspace} is not there`);
    // Where its disk is connected, an empty folder stays.
    mkdirSync(paths.workspace);
    const place = { workspace: paths.workspace, data: paths.data, home: paths.data, disk: otherDisk };
    writeFileSync(join(paths.data, 'places.json'), JSON.stringify({ places: [place] }));
    await expect(backUp(paths, withoutDisk)).rejects.toThrow(`${paths.workspace} is not there`);
  });

  test('gets over a folder that becomes a file, and a file that becomes a folder', async () => {
    const [from, to] = [tempFolder(), join(tempFolder(), 'copy')];
    writeFiles(from, { 'folder/x': 'x', file: 'x', kept: 'x' });
    const change = (path: string) => {
      rmSync(path, { recursive: true });
      if (basename(path) === 'file') mkdirSync(path);
      else writeFileSync(path, 'x');
    };
    const leaveOut = (path: string) => {
      if (['folder', 'file'].includes(basename(path))) change(path);
      return false;
    };
    await copyTree(from, to, { leaveOut, linkText: () => undefined });
    expect(readFileSync(join(to, 'kept'), 'utf8')).toBe('x');
  });

  test('goes into an unused folder that is not part of the company', async () => {
    // Both backups of one minute.
    useFakeTimers({ toFake: ['Date'] });
    const paths = writtenCompany('x');
    const full = tempFolder();
    writeFileSync(join(full, 'letter.txt'), 'x');
    await expect(backUp(paths, join(paths.data, 'agents', 'b'))).rejects.toThrow('outside the data folder');
    await expect(backUp(paths, full)).rejects.toMatchObject({ code: 'conflict' });
    expect(readdirSync(full)).toEqual(['letter.txt']);
    const [first, second] = [await backUp(paths), await backUp(paths)].map(({ path }) => basename(path));
    expect(second?.startsWith(first ?? '-')).toBe(true);

    const empty = tempFolder();
    rmSync(join(paths.data, 'ostrel.db'));
    await expect(backUp(paths, empty)).rejects.toThrow('Check free disk space');
    expect(readdirSync(empty)).toEqual([]);
  });
});

test('a backup holds a file that was deleted and written anew right then', async () => {
  const paths = writtenCompany('x');
  const { copyFile } = fs.promises;
  let isGone = true;
  const copy = vi.spyOn(fs.promises, 'copyFile').mockImplementation(async (from, to, mode) => {
    const wasGone = isGone && basename(String(from)) === 'rent.md';
    if (wasGone) isGone = false;
    await copyFile(wasGone ? `${from}.gone` : from, to, mode);
  });
  syncBuiltinESMExports();
  onTestFinished(() => syncBuiltinESMExports());
  const { path } = await backUp(paths).finally(() => copy.mockRestore());
  expect([isGone, existsSync(join(path, 'memory/company/rent.md'))]).toEqual([false, true]);
});

test.each([
  ['EACCES', /no access to .*rent\.md/],
  ['EINVAL', /cannot hold .*rent\.md/],
  ['ENOSPC', /Check free disk space/],
])('a backup that ends with %s says what to do, and leaves nothing', async (code, says) => {
  const paths = writtenCompany('x');
  const { copyFile } = fs.promises;
  const copy = vi.spyOn(fs.promises, 'copyFile').mockImplementation(async (from, to, mode) => {
    if (basename(String(from)) === 'rent.md') throw Object.assign(new Error(), { code, path: from });
    await copyFile(from, to, mode);
  });
  syncBuiltinESMExports();
  onTestFinished(() => syncBuiltinESMExports());
  const folder = outside();
  await expect(backUp(paths, folder).finally(() => copy.mockRestore())).rejects.toThrow(says);
  expect(existsSync(folder)).toBe(false);
});

test('a backup into a folder that takes no files names that folder', async () => {
  const paths = writtenCompany('x');
  const write = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(Object.assign(new Error(), { code: 'EROFS' }));
  syncBuiltinESMExports();
  onTestFinished(() => syncBuiltinESMExports());
  const folder = tempFolder();
  await expect(backUp(paths, folder).finally(() => write.mockRestore())).rejects.toThrow(
    `Tamsel may not write into ${folder}.`,
  );
});

describe('a restore', () => {
  test('leaves this PC’s own files, and brings outer links back only where they still stand', async () => {
    const paths = writtenCompany('old');
    const agent = (...names: string[]) => join(paths.data, 'agents/1.1.2', ...names);
    symlinkSync('/usr/bin/env', agent('env'));
    symlinkSync('/usr/bin/make', agent('make'));
    symlinkSync(agent('notes'), agent('inner'));
    const { path } = await backUp(paths);
    rmSync(agent('make'));
    writeFiles(paths.data, { 'runtime.key': 'own', 'theme.css': 'later', 'settings.json': 'later' });
    writeFiles(path, { 'runtime.key': 'foreign', 'Accounts/login.json': 'foreign', 'secrets.csv': 'foreign' });

    stageRestore(paths.data, path, 1);
    expect(await applyStagedRestore(paths, memoryLog())).toBe(true);
    const names = readdirSync(paths.data);
    expect([readFileSync(join(paths.data, 'runtime.key'), 'utf8'), names.includes('secrets.csv')]).toEqual([
      'own',
      false,
    ]);
    expect([names.includes('theme.css'), names.includes('Accounts'), names.includes('restored.part')]).toEqual([
      false,
      false,
      false,
    ]);
    expect([readlinkSync(agent('env')), readlinkSync(agent('inner')), existsSync(agent('make'))]).toEqual([
      '/usr/bin/env',
      'notes',
      false,
    ]);
    const kept = names.find((name) => name.startsWith('before-restore-')) ?? '';
    expect(readFileSync(join(paths.data, kept, 'settings.json'), 'utf8')).toBe('later');
  });

  test('keeps what it replaces as it was, so that this can be restored too', async () => {
    const paths = writtenCompany('old');
    const { path } = await backUp(paths, outside());
    writeFiles(paths.data, { 'settings.json': 'later', 'theme.css': 'later', 'agents/1.1.2/SYSTEM.md': 'later' });
    writeFiles(paths.workspace, { 'skills/bill/SKILL.md': 'later' });
    symlinkSync(join(paths.data, 'agents/1.1.2/notes'), join(paths.data, 'agents/1.1.2/inner'));
    withDatabase(paths, (db) => db.run("UPDATE kv SET value = 'later' WHERE ns = 'test'"));
    const later = contentOf(paths);
    stageRestore(paths.data, path, 1);
    await applyStagedRestore(paths, memoryLog());
    expect(contentOf(paths)).not.toEqual(later);

    const kept = keptCopy(paths.data)!.path;
    const back = await writeBackup({ paths, now: Date.now(), log: memoryLog(), kept });
    stageRestore(paths.data, back.path, 2);
    await applyStagedRestore(paths, memoryLog());
    expect(contentOf(paths)).toEqual({ ...later, 'agents/1.1.2/inner': '-> notes' });

    // It was put back, so a backup has it.
    const newest = keptCopy(paths.data)!.path;
    writeFiles(paths.data, { 'deleted.part/before-restore-1/ostrel.db': 'x' });
    await deleteSpareCopies(paths.data);
    const left = readdirSync(paths.data).filter((name) => /^(before|deleted)/.test(name));
    expect([newest === kept, left]).toEqual([false, [basename(newest)]]);
  });

  test('takes the last backup for the newest, also after one from while the clock was ahead', async () => {
    const paths = writtenCompany('x');
    const log = memoryLog();
    const now = Date.now();
    for (const at of [now + 400 * dayMs, now - dayMs, now]) await writeBackup({ paths, now: at, log });
    const backups = companyBackups(paths.data);
    expect(backups.map(({ createdAt }) => createdAt)).toEqual([now, now - dayMs, now + 400 * dayMs]);
    for (const [at, { path }] of [
      [now + 400 * dayMs, backups[2]!],
      [now, backups[0]!],
    ] as const) {
      withDatabase(paths, (db) => db.run("UPDATE kv SET value = ? WHERE ns = 'test'", [String(at)]));
      stageRestore(paths.data, path, 1);
      await applyStagedRestore(paths, log, { now: at });
    }
    // Nothing else has what was done before the first of the two restores.
    await deleteSpareCopies(paths.data);
    expect(readdirSync(paths.data).filter((name) => name.startsWith('before-'))).toHaveLength(2);
    const kept = { data: keptCopy(paths.data)!.path };
    expect(withDatabase(kept, (db) => db.get("SELECT value FROM kv WHERE ns = 'test'")?.value)).toBe(String(now));
  });

  test('ends the conversations that went on outside of the company', async () => {
    const paths = writtenCompany('x');
    withDatabase(paths, (db) =>
      db.exec(`INSERT INTO engine_sessions (agent_id, conversation_id, engine, session_ref, generation, cursor_seq, updated_at)
        VALUES ('1.1.2', 'main', 'acp', 'a', 1, 0, 1), ('1.1.2', 'main', 'claude', 'c', 1, 0, 1)`),
    );
    const { path } = await backUp(paths, outside());
    stageRestore(paths.data, path, 1);
    await applyStagedRestore(paths, memoryLog());
    const left = withDatabase(paths, (db) => db.all('SELECT engine FROM engine_sessions'));
    expect(left).toEqual([{ engine: 'claude' }]);
  });

  test('has its work stopped where it is opened beside the company', async () => {
    const { path } = await backUp(writtenCompany('x'), outside());
    const stopAfter = async (how: { copy?: true }) => {
      const paths = writtenCompany('y');
      stageRestore(paths.data, path, 1, how);
      await applyStagedRestore(paths, memoryLog(), { now: 9 });
      return withDatabase(paths, (db) => new KvStore(db).get('work', 'stop'));
    };
    expect([await stopAfter({}), await stopAfter({ copy: true })]).toEqual([undefined, { at: 9, copy: true }]);
  });

  test('says how many files the backup lacks', async () => {
    const paths = writtenCompany('x');
    const [there, gone] = ['a'.repeat(64), 'b'.repeat(64)];
    withDatabase(paths, (db) => insertRows(db, 'files', { id: there }, { id: gone }));
    writeFiles(paths.data, { [`blobs/aa/aa/${there}`]: 'x' });
    const { path } = await backUp(paths, outside());
    stageRestore(paths.data, path, 1);
    await applyStagedRestore(paths, memoryLog());
    expect((await restoreStatus(paths.data, true)).last).toMatchObject({ ok: true, missingFiles: 1 });
  });

  test('gives no number out a second time, however old the backup is', async () => {
    const paths = writtenCompany('old');
    const count = (user: number) => withDatabase(paths, (db) => takeCounter(db, user));
    expect([count(1), count(1)]).toEqual([1, 2]);
    const { path } = await backUp(paths, outside());
    expect([count(1), count(2)]).toEqual([3, 1]);
    withDatabase(paths, (db) => insertRows(db, 'devices', { id: 'laptop', n: 7 }));
    stageRestore(paths.data, path, 1);
    await applyStagedRestore(paths, memoryLog());
    expect([count(1), count(2), count(1)]).toEqual([4, 4, 5]);
    expect(withDatabase(paths, highestDeviceNumber)).toBe(7);
  });

  test('brings links back from a disk that has none', async () => {
    const paths = writtenCompany('old');
    const link = join(paths.data, 'agents/1.1.2/plan');
    symlinkSync('notes/plan.txt', link);
    const refusal = Object.assign(new Error('no links here'), { code: 'EPERM' });
    const symlink = vi.spyOn(fs.promises, 'symlink').mockRejectedValue(refusal);
    syncBuiltinESMExports();
    onTestFinished(() => syncBuiltinESMExports());
    const { path } = await backUp(paths, outside()).finally(() => symlink.mockRestore());
    expect(existsSync(join(path, 'agents/1.1.2/plan'))).toBe(false);
    rmSync(link);
    stageRestore(paths.data, path, 1);
    await applyStagedRestore(paths, memoryLog());
    expect(readFileSync(link, 'utf8')).toBe('old');
  });

  const spoilt: [why: string, spoil: (backup: string) => void, refusal: string][] = [
    ['is unfinished', (backup) => rmSync(join(backup, 'manifest.json')), 'not a complete Tamsel backup'],
    ['is something else', (backup) => writeFileSync(join(backup, 'manifest.json'), '{}'), 'not a Tamsel backup'],
    ['lacks its database', (backup) => rmSync(join(backup, 'ostrel.db')), 'has no database'],
    [
      'says that it is newer',
      (backup) => editManifest(backup, { schemaVersion: currentSchema + 1 }),
      'newer version of Tamsel',
    ],
    [
      'is newer',
      (backup) => withDatabase({ data: backup }, (db) => writeSchemaVersion(db, currentSchema + 1)),
      'newer version of Tamsel',
    ],
    ['is too old', (backup) => withDatabase({ data: backup }, (db) => writeSchemaVersion(db, 90)), 'too old'],
    ['has lost a file', (backup) => rmSync(join(backup, 'memory/company/rent.md')), 'missing or cut short'],
    ['has lost its list', (backup) => rmSync(join(backup, 'contents.json')), 'contents.json is missing'],
    ['was cut short', (backup) => truncateSync(join(backup, 'blobs/ab/abcd'), 1), 'missing or cut short'],
    ['has a damaged database', (backup) => damage(join(backup, 'ostrel.db')), 'its database cannot be read'],
    ['links to a file outside', (backup) => symlinkSync('/etc/passwd', join(backup, 'agents/x.md')), 'agents/x.md'],
    ['climbs out', (backup) => symlinkSync('../../x', join(backup, 'agents/up')), 'leads out'],
    ['climbs past another link', climbBehindLink, 'leads out'],
    ['links its database', (backup) => replaceByLink(join(backup, 'ostrel.db')), 'has no database'],
    ['links a whole folder', (backup) => symlinkSync('/etc', join(backup, 'pages')), 'leads out'],
    ['links all skills', (backup) => replaceByLink(join(backup, 'workspace-agent-skills')), 'leads out'],
    ['links a folder within', (backup) => symlinkSync('agents', join(backup, 'pages')), 'leads out'],
    ['links skills', (backup) => symlinkSync('../../..', join(backup, 'workspace-skills/up')), 'leads out'],
  ];

  test.each(spoilt)('of a backup that %s is refused before anything is moved', async (_, spoil, refusal) => {
    const paths = writtenCompany('old');
    const { path } = await backUp(paths, outside());
    spoil(path);
    await expect(checkBackup(paths, path)).rejects.toThrow(refusal);

    const before = contentOf(paths);
    stageRestore(paths.data, path, 1);
    expect(await applyStagedRestore(paths, memoryLog())).toBe(false);
    expect(contentOf(paths)).toEqual(before);
    expect(resultOf(paths)).toMatchObject({ ok: false, from: path, error: expect.stringContaining(refusal) });
    expect(readdirSync(paths.data).filter((name) => /^before|^restore/.test(name))).toEqual([
      'restore-failed.json',
      'restore-result.json',
    ]);
  });

  test.each([
    ['{"format":"other","path":"/x"}', 'The restore marker is invalid.'],
    ['{"format":"ostrel-restore","path":"x"}', 'The restore marker is invalid.'],
    [
      '{"format":"ostrel-restore","path":"/x","exchange":{"before":"b","entries":["../x"],"gone":[]}}',
      'marker is invalid',
    ],
    ['no JSON', 'JSON'],
  ])('with the marker %s moves nothing', async (marker, error) => {
    const paths = writtenCompany('old');
    writeFileSync(join(paths.data, 'restore-from.json'), marker);
    const before = fingerprint(join(paths.data, 'agents'));
    expect(await applyStagedRestore(paths, memoryLog())).toBe(false);
    expect(fingerprint(join(paths.data, 'agents'))).toEqual(before);
    expect(resultOf(paths).error).toContain(error);
  });
});

function resultOf({ data }: DataPaths) {
  return JSON.parse(readFileSync(join(data, 'restore-result.json'), 'utf8'));
}

function editManifest(backup: string, change: object): void {
  const file = join(backup, 'manifest.json');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...change }));
}

function damage(file: string): void {
  const bytes = readFileSync(file);
  writeFileSync(file, bytes.fill(7, 4096, 40_960));
}

function replaceByLink(file: string): void {
  renameSync(file, `${file}.real`);
  symlinkSync(`${file}.real`, file);
}

/** "agents/here/../.." reads as the top of the backup, and leads out of it. */
function climbBehindLink(backup: string): void {
  mkdirSync(join(backup, 'agents/deep'));
  symlinkSync('..', join(backup, 'agents/deep/here'));
  symlinkSync('agents/deep/here/../../..', join(backup, 'agents/deep/out'));
}
