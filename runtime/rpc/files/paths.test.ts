import { lstatSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { databaseFile } from '../../storage/data-paths.ts';

async function folderWith(files: Record<string, string | Buffer>) {
  const services = await testServices();
  const folder = tempFolder();
  const at = (name: string) => join(folder, name);
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(join(at(name), '..'), { recursive: true });
    writeFileSync(at(name), content);
  }
  const call = <Name extends string>(method: Name, params: object) =>
    callMethod(services, method, params, callers.window);
  return { services, folder, at, call };
}

test('a read says what stands at a path, and never opens the running database', async () => {
  const { services, folder, at, call } = await folderWith({
    marked: '\uFEFFa',
    zero: 'a\0',
    broken: Buffer.concat([Buffer.from('Grüße'), Buffer.of(0xe4)]),
    full: 'a'.repeat(2_097_152),
    over: 'a'.repeat(2_097_153),
  });
  const paths = [
    ...['zero', 'broken', 'full', 'over', 'none'].map(at),
    folder,
    '/dev/zero',
    databaseFile(services.paths),
  ];
  const states = await Promise.all(paths.map(async (path) => (await call('files.readPath', { path })).state));
  expect(states).toEqual(['binary', 'binary', 'text', 'large', 'missing', 'folder', 'binary', 'binary']);

  const { text, stamp } = await call('files.readPath', { path: at('marked') });
  expect(text).toBe('\uFEFFa');
  expect(await call('files.readPath', { path: at('marked'), since: stamp })).toMatchObject({ state: 'same' });
  expect(await call('files.readPath', { path: at('none'), since: '' })).toMatchObject({ state: 'same' });
});

test.each([
  ['a spreadsheet', Buffer.from('Müller;Köln\r\n', 'latin1'), 'Müller;Köln\r\n', 'Zoë;Köln\r\n'],
  ['one of a Russian PC', Buffer.from('c8e2e0ed3bcceef1eae2e0', 'hex'), 'Иван;Москва', 'Анна;Москва'],
  ['one for Excel', Buffer.from('\uFEFF請求書', 'utf16le'), '請求書', '見積書'],
])('%s in another encoding is read, and keeps it', async (_, bytes, read, written) => {
  const { at, call } = await folderWith({ 'a.csv': bytes });
  const path = at('a.csv');
  const text = async () => (await call('files.readPath', { path })).text;
  expect(await text()).toBe(read);
  await call('files.writePath', { path, text: written });
  expect([await text(), readFileSync(path).length]).toEqual([written, bytes.length + written.length - read.length]);
  await call('files.writePath', { path, text: read });
  expect(readFileSync(path)).toEqual(bytes);
  if (bytes[0] !== 0xff) await expect(call('files.writePath', { path, text: '→' })).rejects.toThrow('has no "→"');
});

test('a mistyped path gets the best matches of each level, then the nearest folder', async () => {
  const { folder, at, call } = await folderWith({
    'Reports/Report_Final.md': '',
    'Reports/report.md': '',
    'Reports/x': '',
  });
  const { near } = await call('files.readPath', { path: at('reprts/report-final.MD') });
  expect(near?.map(({ path }) => path)).toEqual([at('Reports/Report_Final.md'), at('Reports/report.md'), folder]);
});

test('a write keeps link and mode, and never replaces what the writer has not seen', async () => {
  const { services, at, call } = await folderWith({});
  writeFileSync(at('run.sh'), 'old', { mode: 0o750 });
  symlinkSync(at('run.sh'), at('link'));
  const write = (path: string, text: string, base?: string) => call('files.writePath', { path, text, base });
  const { stamp } = await call('files.readPath', { path: at('link') });
  await write(at('link'), 'newer', stamp);
  await write(at('new/file'), '', '');
  expect([lstatSync(at('link')).isSymbolicLink(), statSync(at('run.sh')).mode & 0o777]).toEqual([true, 0o750]);

  for (const [path, base, refusal] of [
    [at('link'), stamp, 'This file changed on disk.'],
    [at('link'), '', 'This file changed on disk.'],
    [at('gone'), '1:1', 'This file changed on disk.'],
    [at('new'), undefined, 'This path is a folder.'],
    ['relative', undefined, 'an absolute path'],
    [databaseFile(services.paths), undefined, "running company's database"],
  ] as const) {
    await expect(write(path, 'lost', base)).rejects.toThrow(refusal);
  }
  expect(readFileSync(at('run.sh'), 'utf8')).toBe('newer');
});

test('a listing has folders first and numbers by value', async () => {
  const { folder, at, call } = await folderWith({ b10: '', B2: '', 'z/a': '' });
  symlinkSync(at('z'), at('y'));
  const { entries } = await call('files.listPath', { path: folder });
  expect(entries.map(({ name }) => name)).toEqual(['y', 'z', 'B2', 'b10']);
  await expect(call('files.listPath', { path: at('B2') })).rejects.toThrow('This path is not a folder.');

  for (let file = 0; file < 5000; file++) writeFileSync(at(`a${file}`), '');
  const long = await call('files.listPath', { path: folder });
  expect([long.total, ...long.entries.slice(0, 3).map(({ name }) => name)]).toEqual([5004, 'y', 'z', 'a0']);
});

test('only the person opens the way to a network host', async () => {
  const { services, call } = await folderWith({});
  const read = () => call('files.readPath', { path: '//Nas/share/a.txt' }).then(({ state }) => state, errorText);
  await expect(callMethod(services, 'files.allowHost', { host: 'nas' }, callers.agent('a1'))).rejects.toThrow(
    "is the person's own step",
  );
  expect(await read()).toContain('nas is another computer');
  await call('files.allowHost', { host: ' NAS ' });
  expect(await read()).toBe('missing');
});

test('in Secure mode an agent cannot climb out of an open folder behind a link', async () => {
  const { services } = await folderWith({});
  const { workspace } = services.paths;
  mkdirSync(join(workspace, 'a/b/c'), { recursive: true });
  symlinkSync(join(workspace, 'a/b/c'), join(workspace, 'deep'));
  services.settings.update({ security: { mode: 'secure' } });
  // Nobody is there to answer.
  const signal = AbortSignal.abort();
  const write = (path: string) =>
    callMethod(services, 'files.writePath', { path, text: '' }, callers.agent('a1'), { signal });
  await write(join(workspace, 'deep/inside'));
  await expect(write(`${workspace}/deep/../../outside`)).rejects.toThrow('BLOCKED');
});
