import { randomBytes } from 'node:crypto';
import { readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { MediaRepo } from '../media-repo.ts';
import { sample } from '../samples.test-support.ts';
import { sha256OfFile } from './file-pieces.ts';

test('a content is stored once, under its first name, and storing it again heals an emptied blob', async () => {
  const { files, paths } = await testServices();
  const bytes = Buffer.concat([sample('picture.png'), randomBytes(3 * mebibyte)]);
  const path = join(paths.workspace, 'second.bin');
  writeFileSync(path, bytes);
  const first = await files.put(bytes, '../a:b.png');
  expect(first).toMatchObject({ id: sha256Hex(bytes), name: 'a_b.png', mime: 'image/png', width: 48, height: 32 });

  truncateSync(files.path(first.id));
  const again = { ...first, name: 'second.bin' };
  expect(await Promise.all([files.putPath(path), files.putPath(path)])).toEqual([again, again]);
  expect(files.get(first.id)).toEqual(first);
  expect(await sha256OfFile(files.path(first.id))).toBe(first.id);
  expect(readdirSync(join(paths.blobs, 'tmp'))).toEqual([]);
  await expect(files.putPath(paths.workspace)).rejects.toThrow('Choose a file, not a folder.');
  expect(() => files.path('../ostrel.db')).toThrow('Invalid file id.');
});

test('a removal at any moment of a write leaves the written file whole', async () => {
  const { files } = await testServices();
  const bytes = Buffer.from('contested');
  for (let round = 0; round < 10; round++) {
    const id = sha256Hex(bytes);
    if (round % 2) expect(files.remove(id)).toBe(true);
    let done = false;
    const writing = files.put(bytes).finally(() => {
      done = true;
    });
    for (; !done; await nextRound()) expect(files.remove(id)).toBe(false);
    expect(await files.read((await writing).id)).toEqual(bytes);
  }
});

test('a file whose removal finds the disk full stays whole', async () => {
  const { files, db } = await testServices();
  const { id } = await files.put(Buffer.from('kept'));
  const run = db.run.bind(db);
  vi.spyOn(db, 'run').mockImplementation((sql, params) => {
    if (sql === 'COMMIT') throw Object.assign(new Error(), { code: 'SQLITE_FULL' });
    return run(sql, params);
  });
  expect(() => files.remove(id)).toThrow(expect.objectContaining({ code: 'SQLITE_FULL' }));
  vi.restoreAllMocks();
  expect(String(await files.read(id))).toBe('kept');
});

test("the library's search tries all keywords, any of them, and then the very text", async () => {
  const { files, db } = await testServices();
  const media = new MediaRepo(db);
  for (const name of ['Café logo.png', 'office plan.pdf', 'x50%_off']) {
    const file = await files.put(Buffer.from(name), name);
    media.insert({ ...file, fileId: file.id, kind: 'other' }, 1);
    expect([1, 2].map((now) => media.setFacts(file.id, { pages: 3 }, now))).toEqual([true, false]);
  }
  const found = (text: string) => media.list({ text }, { kind: 'human' }, 9).map(({ name }) => name);
  expect(['cafe logo', 'plan zebra', '0%_', 'e%o'].map(found)).toEqual([
    ['Café logo.png'],
    ['office plan.pdf'],
    ['x50%_off'],
    [],
  ]);
});
