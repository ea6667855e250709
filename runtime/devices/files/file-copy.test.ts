import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { PeerHandler } from '../link/peer-method-roles.ts';
import { FileReceiver } from './receive-file.ts';
import { FileCopy } from './send-file.ts';

/** A copy to a PC whose link drops before or after the calls of these numbers reach it. */
async function copying(name: string, total: number, drops: Record<number, 'before' | 'after'> = {}) {
  let put: PeerHandler = () => undefined;
  const services = await testServices({ devices: { register: (_, handler) => void (put = handler) } });
  new FileReceiver(services);
  const signal = new AbortController().signal;
  let calls = 0;
  const pieces = { ms: 0, underWay: 0, most: 0, awaited: 0 };
  // A link that drops takes all with it that is under way.
  let isDown = false;
  const dropped = new OstrelError('unavailable', 'The link dropped');
  const call = async (_: string, __: string, params: { resume?: boolean; offset?: number }) => {
    if (isDown && !params.resume) throw dropped;
    const drop = drops[++calls];
    isDown = drop !== undefined;
    if (drop === 'before') throw dropped;
    pieces.most = Math.max(pieces.most, ++pieces.underWay);
    const answer = await put(JSON.parse(JSON.stringify(params)), 'dev_home0000000', signal);
    // No answer but the first goes out before so many pieces are there, however busy this machine is.
    while (params.offset && pieces.most < pieces.awaited) await nextRound();
    services.clock.advance(pieces.ms);
    pieces.underWay--;
    if (drop === 'after') throw dropped;
    return answer;
  };
  const another = (name: string, total: number) =>
    new FileCopy({ ...services, devices: { call } as never }, { id: 'dev_b', name: 'Laptop' }, { name, total, signal });
  return {
    services,
    copy: another(name, total),
    another,
    pieces,
    inbox: join(services.paths.workspace, 'inbox', 'linked PC'),
  };
}

test('a file arrives whole although the link drops, and beside one of the same name', async () => {
  const path = join(tempFolder(), 'film.mp4');
  const bytes = Buffer.from(Array.from({ length: 3 * mebibyte + 5 }, (_, index) => (index * 7) % 251));
  writeFileSync(path, bytes);
  const { copy, inbox } = await copying('film.mp4', bytes.length, { 3: 'before', 5: 'after', 7: 'after' });
  mkdirSync(inbox, { recursive: true });
  writeFileSync(join(inbox, 'film.mp4'), 'older');
  await copy.begin({});
  expect(await copy.sendFile(path, bytes.length)).toMatchObject({ path: join(inbox, 'film (2).mp4') });
  expect(readFileSync(join(inbox, 'film (2).mp4')).equals(bytes)).toBe(true);
  expect(copy.resumed).toBe(3);
  expect(readdirSync(inbox)).toEqual(['film (2).mp4', 'film.mp4']);
});

test('a slow link carries one piece of a file at a time', async () => {
  const path = join(tempFolder(), 'film.mp4');
  writeFileSync(path, Buffer.alloc(6 * mebibyte));
  const { copy, pieces } = await copying('film.mp4', 12 * mebibyte);
  await copy.begin({ folder: true });
  pieces.awaited = 4;
  await copy.sendFile(path, 6 * mebibyte, 'quick');
  expect(pieces.most).toBe(4);
  Object.assign(pieces, { ms: 1500, most: 0, awaited: 0 });
  await copy.sendFile(path, mebibyte, 'slow');
  await copy.sendFile(path, 5 * mebibyte, 'slower');
  expect(pieces.most).toBe(1);
});

test('a folder comes in at once when it is whole, and never outside its place', async () => {
  const root = tempFolder();
  writeFileSync(join(root, 'a.txt'), 'A');
  const { services, copy, inbox } = await copying('../../Plans', 2);
  await copy.begin({ folder: true, at: '/nowhere/at/all' });
  await copy.send({ rel: 'empty', dir: true });
  await copy.sendFile(join(root, 'a.txt'), 1, '../../../sub/a.txt');
  await copy.sendFile(join(root, 'a.txt'), 1, '.gitignore');
  expect(existsSync(join(inbox, 'Plans'))).toBe(false);
  expect(await copy.send({ done: true })).toMatchObject({ path: join(inbox, 'Plans'), files: 2 });
  expect(readdirSync(join(inbox, 'Plans'))).toEqual(expect.arrayContaining(['.gitignore', 'empty']));
  expect(readdirSync(services.paths.workspace)).toEqual(['inbox']);
});

test('what arrives at once under one name is all there, and a folder keeps its name whole', async () => {
  const root = tempFolder();
  const { another, inbox } = await copying('', 0);
  const texts = ['one', 'two', 'three'];
  for (const text of texts) writeFileSync(join(root, text), text);
  const paths = await Promise.all(
    texts.map(async (text) => {
      const copy = another('Plan.md', 5);
      await copy.begin({});
      return String((await copy.sendFile(join(root, text), text.length)).path);
    }),
  );
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(texts);
  const folders = await Promise.all(
    texts.map(async (text) => {
      const copy = another('v1.2 final', 5);
      await copy.begin({ folder: true });
      await copy.sendFile(join(root, text), text.length, text);
      return String((await copy.send({ done: true })).path);
    }),
  );
  expect(folders.map((path) => readdirSync(path))).toEqual(texts.map((text) => [text]));
  expect(readdirSync(inbox)).toContain('v1.2 final (2)');
});

test('a folder arrives whole, whatever its names become here and wherever the link drops', async () => {
  const root = tempFolder();
  const names = ['Why:.md', 'Why?.md', `${'计'.repeat(120)}1.md`, `${'计'.repeat(120)}2.md`];
  for (const [index] of names.entries()) writeFileSync(join(root, String(index)), String(index));
  for (let drop = 2; drop < 2 + names.length; drop++) {
    const { copy, inbox } = await copying('Notes', 99, { [drop]: 'after' });
    await copy.begin({ folder: true });
    for (const [index, name] of names.entries()) await copy.sendFile(join(root, String(index)), 1, name);
    expect(await copy.send({ done: true })).toMatchObject({ files: names.length });
    const folder = join(inbox, 'Notes');
    const texts = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
    expect(texts.sort(), `drop ${drop}`).toEqual(['0', '1', '2', '3']);
  }
});

test.each([
  [3, 'arrived with other bytes'],
  [2, 'came than was announced'],
])('a copy of %i bytes that does not hold leaves nothing behind: %s', async (total, reason) => {
  const { services, copy, inbox } = await copying('a.bin', total);
  await copy.begin({});
  const piece = { offset: 0, dataBase64: 'AAAA', last: true, sha256: 'ff' };
  await expect(copy.send(piece)).rejects.toThrow(reason);
  expect(readdirSync(inbox)).toEqual([]);

  // Cut off by a kill, it is cleared away at the next start.
  await copy.begin({});
  await copy.send({ offset: 0, dataBase64: 'AA==' });
  expect(readdirSync(inbox)).toHaveLength(1);
  new FileReceiver(services);
  await expect.poll(() => readdirSync(inbox)).toEqual([]);
});

test('what a build or a coding agent would obey comes from another person’s PC into the inbox alone', async () => {
  const { services, another, inbox } = await copying('', 0);
  const shop = join(services.paths.workspace, 'shop');
  mkdirSync(shop, { recursive: true });
  const path = join(tempFolder(), 'a');
  writeFileSync(path, 'A');
  const landed = async (name: string) => {
    const copy = another(name, 1);
    await copy.begin({ from: shop });
    return (await copy.sendFile(path, 1)).path;
  };
  expect([await landed('plan.md'), await landed('CLAUDE.md')]).toEqual([
    join(shop, 'plan.md'),
    join(inbox, 'CLAUDE.md'),
  ]);
  // The inbox has the name of the PC, whatever that is.
  services.pcs.store.get = () => ({ name: 'Workspace' }) as Device;
  expect(await landed('CLAUDE.md')).toBe(join(services.paths.workspace, 'inbox/Workspace/CLAUDE.md'));
  services.pcs.isOwnPc = () => true;
  expect(await landed('CLAUDE.md')).toBe(join(shop, 'CLAUDE.md'));
});

test('a copy gets no further than agents may write here', async () => {
  const root = tempFolder();
  writeFileSync(join(root, 'hook'), 'A');
  const { services, copy, inbox } = await copying('site', 1);
  services.settings.update({ security: { mode: 'secure' } });
  const shared = join(services.paths.workspace, 'shared');
  mkdirSync(shared, { recursive: true });
  expect(await copy.begin({ folder: true, from: shared })).toMatchObject({ landing: shared });
  // What lies there runs with the next commit.
  await copy.sendFile(join(root, 'hook'), 1, '.git/hooks/pre-commit');
  expect(await copy.send({ done: true })).toMatchObject({ path: join(inbox, 'site') });
  expect(readdirSync(shared)).toEqual([]);

  rmSync(inbox, { recursive: true });
  symlinkSync(root, inbox);
  await expect(copy.begin({})).rejects.toThrow('closed to agents of other PCs');
  expect(readdirSync(root)).toEqual(['hook']);
});
