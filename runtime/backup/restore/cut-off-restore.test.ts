import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { type DataPaths, makeDataPaths } from '../../storage/data-paths.ts';
import { backUp, contentOf, writtenCompany } from '../company.test-support.ts';
import { applyStagedRestore, HalfRestored } from './apply-staged-restore.ts';
import { copyFolder } from './exchange.ts';
import { hasStagedRestore, stageRestore } from './restore-marker.ts';

type Change = (...args: unknown[]) => unknown;

/** The disk takes so many changes and refuses the next one; for a process that is killed there, nothing follows. */
function breakDisk(changes: number, how: 'full' | 'killed') {
  const count = { all: 0, beforeExchange: 0 };
  const breaking = (change: unknown, name: string) =>
    function (this: unknown, ...args: unknown[]) {
      // The first file that is renamed is the marker, with the plan of the exchange.
      if (name === 'renameSync') count.beforeExchange ||= count.all;
      const fails = how === 'full' ? count.all === changes : count.all >= changes;
      count.all++;
      if (fails) throw Object.assign(new Error(`The disk is ${how}.`), { code: 'ENOSPC' });
      return (change as Change).apply(this, args);
    };
  const [files, promises] = [{ ...fs }, { ...fs.promises }];
  const spies = [
    ...(['renameSync', 'rmSync', 'rmdirSync', 'writeFileSync'] as const).map((name) =>
      vi.spyOn(fs, name).mockImplementation(breaking(files[name], name) as never),
    ),
    ...(['copyFile', 'mkdir', 'utimes'] as const).map((name) =>
      vi.spyOn(fs.promises, name).mockImplementation(breaking(promises[name], name) as never),
    ),
  ];
  const mend = () => {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
    return count;
  };
  syncBuiltinESMExports();
  onTestFinished(() => void mend());
  return mend;
}

function copyOf(paths: DataPaths): DataPaths {
  const [data, workspace] = [tempFolder(), tempFolder()];
  fs.cpSync(paths.data, data, { recursive: true });
  fs.cpSync(paths.workspace, workspace, { recursive: true });
  return makeDataPaths({ data, workspace, resources: paths.resources });
}

test.each([
  ['full', ['new', 'old']],
  // The next start finishes what a kill has cut off.
  ['killed', ['new']],
] as const)(
  'a disk that is %s at any step of a restore leaves the company %j, whole',
  async (how, ends) => {
    const [old, fresh] = [writtenCompany('old'), writtenCompany('new')];
    // Fewer entries, fewer steps.
    for (const { data } of [old, fresh])
      for (const name of ['memory', 'secrets']) fs.rmSync(join(data, name), { recursive: true });
    const backup = (await backUp(fresh, join(tempFolder(), 'backup'))).path;
    const companies = { old: contentOf(old), new: contentOf(fresh) };
    const restoreWith = async (changes: number) => {
      const paths = copyOf(old);
      stageRestore(paths.data, backup, 1);
      const mend = breakDisk(changes, how);
      const starts = await applyStagedRestore(paths, memoryLog()).then(
        () => true,
        (error) => !(error instanceof HalfRestored),
      );
      const count = mend();
      // A company that works on must not be taken apart by the next start.
      if (how === 'full') expect([changes, starts && hasStagedRestore(paths.data)]).toEqual([changes, false]);
      if (hasStagedRestore(paths.data)) await applyStagedRestore(paths, memoryLog());
      const content = contentOf(paths);
      const end = content.database === 'old' ? 'old' : 'new';
      expect([changes, content]).toEqual([changes, companies[end]]);
      return { ...count, end };
    };

    const { all, beforeExchange } = await restoreWith(Number.POSITIVE_INFINITY);
    const seen = new Set([(await restoreWith(0)).end, (await restoreWith(Math.floor(beforeExchange / 2))).end]);
    // The built runtime is killed at each step in a flow of its own.
    const stride = how === 'killed' ? 3 : 1;
    for (let changes = beforeExchange - 2; changes < all; changes += stride) seen.add((await restoreWith(changes)).end);
    expect([...seen].sort()).toEqual(ends);
  },
  120_000,
);

test('a copy that goes to another disk is whole, also when the process ends while it clears up', async () => {
  const [old, fresh] = [writtenCompany('old'), writtenCompany('new')];
  stageRestore(old.data, (await backUp(fresh, join(tempFolder(), 'backup'))).path, 1);
  const { renameSync, rmSync } = fs;
  let isKilled = false;
  const rename = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    const isOneDisk = String(from).startsWith(old.workspace) === String(to).startsWith(old.workspace);
    if (isKilled || !isOneDisk) throw Object.assign(new Error(), { code: isKilled ? 'EIO' : 'EXDEV' });
    renameSync(from, to);
  });
  const remove = vi.spyOn(fs, 'rmSync').mockImplementation((path, options) => {
    const skill = join(String(path), 'bill');
    isKilled ||= skill.includes('restored.part/') && fs.existsSync(skill);
    rmSync(isKilled ? skill : path, options);
    if (isKilled) throw new Error();
  });
  const mend = () => {
    for (const spy of [rename, remove]) spy.mockRestore();
    syncBuiltinESMExports();
  };
  onTestFinished(mend);
  syncBuiltinESMExports();
  await expect(applyStagedRestore(old, memoryLog())).rejects.toThrow(HalfRestored);
  mend();
  expect([isKilled, await applyStagedRestore(old, memoryLog())]).toEqual([true, true]);
  expect(contentOf(old)).toEqual(contentOf(fresh));
});

test('a restore that failed is reported, also when its remains cannot be removed', async () => {
  const paths = writtenCompany('old');
  stageRestore(paths.data, join(tempFolder(), 'no-backup'), 1);
  const { rmSync } = fs;
  const remove = vi.spyOn(fs, 'rmSync').mockImplementation((path, options) => {
    if (path === copyFolder(paths)) throw new Error('Held by another program.');
    rmSync(path, options);
  });
  const mend = () => {
    remove.mockRestore();
    syncBuiltinESMExports();
  };
  onTestFinished(mend);
  syncBuiltinESMExports();
  expect(await applyStagedRestore(paths, memoryLog())).toBe(false);
  mend();
  expect(JSON.parse(fs.readFileSync(join(paths.data, 'restore-result.json'), 'utf8'))).toMatchObject({ ok: false });
});
