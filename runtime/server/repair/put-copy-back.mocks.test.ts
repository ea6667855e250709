import { cpSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { finishReplacement, replaceDataFile } from './put-copy-back.ts';

const cuts = vi.hoisted(() => ({ before: undefined as (() => void) | undefined }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const cuttable = (name: 'linkSync' | 'mkdirSync' | 'renameSync' | 'rmSync') => {
    const run = fs[name] as (...args: unknown[]) => unknown;
    return (...args: unknown[]) => {
      cuts.before?.();
      return run(...args);
    };
  };
  const names = ['linkSync', 'mkdirSync', 'renameSync', 'rmSync'] as const;
  return { ...fs, ...Object.fromEntries(names.map((name) => [name, cuttable(name)])) };
});

test('a PC that dies at any step of a replacement starts with the old data and its latest changes, or the new', async () => {
  const [used, data] = [tempFolder(), tempFolder()];
  const db = databaseAt(undefined, databaseFile({ data: used }));
  new KvStore(db).set('test', 'state', 'old', 1);
  db.run('PRAGMA wal_checkpoint(TRUNCATE)');
  new KvStore(db).set('test', 'state', 'latest', 2);
  // As after a crash, the latest change stands in the write-ahead log alone.
  cpSync(used, data, { recursive: true });
  const cutOff: string[] = [];
  cuts.before = () => {
    const copying = cuts.before;
    cuts.before = undefined;
    const folder = tempFolder();
    cpSync(data, folder, { recursive: true });
    cutOff.push(folder);
    cuts.before = copying;
  };
  await replaceDataFile(data, 100, async (next) => {
    new KvStore(db).set('test', 'state', 'new', 3);
    db.run('VACUUM INTO ?', [next]);
  });
  cuts.before = undefined;
  db.close();

  const found = [...cutOff, data].map((folder) => {
    finishReplacement(folder);
    const started = new Database(databaseFile({ data: folder }));
    const state = new KvStore(started).get('test', 'state');
    started.close();
    return state;
  });
  expect(new Set(found)).toEqual(new Set(['latest', 'new']));
  expect(found.at(-1)).toBe('new');
});
