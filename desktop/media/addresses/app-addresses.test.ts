import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { shellAddress } from '../../../common/desktop/shell-addresses.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { PageRequest } from '../../platform/shell.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { AppAddresses } from './app-addresses.ts';

const fileId = 'ab'.repeat(32);
const page = (path: string) => shellAddress('app', 'app', path);
const sandbox = (host: string, path: string) => shellAddress('ot-sandbox', host, path);

function served(rpc: Partial<Pick<RuntimeClient, 'ready' | 'call'>> = {}) {
  const folder = tempFolder();
  const write = (path: string, text: string) => writeFiles(folder, { [path]: text });
  const [ui, data] = [join(folder, 'ui'), join(folder, 'data')];
  const asked: unknown[] = [];
  const addresses = new AppAddresses({
    ui,
    data,
    rpc: {
      ready: async () => {},
      call: async (method, params) => {
        asked.push([method, params]);
        return { html: '<p>made</p>' } as never;
      },
      ...rpc,
    },
  });
  const ask = async (url: string, request: Partial<PageRequest> = {}) => {
    const { status, headers = {}, body } = await addresses.serve({ method: 'GET', url, headers: {}, ...request });
    const bytes = typeof body === 'string' || !body ? (body ?? '') : body;
    const text = typeof bytes === 'string' || bytes instanceof Uint8Array ? bytes : await buffer(bytes);
    return { status, headers, text: Buffer.from(text).toString() };
  };
  return { write, ask, asked, storeFile: (text: string) => write(storedFilePath('data/blobs', fileId), text) };
}

test('an address gives its file, and no way leads out of the folders', async () => {
  const { write, ask } = served();
  write('ui/index.html', 'page');
  write('ui/icon.svg', '<svg/>');
  write('ui/sandbox/ot.js', 'library');
  write('data/secret', 'secret');
  write('data/models/speech/silero-vad/silero_vad.onnx', 'model');
  write('turn/ort-wasm-simd-threaded.wasm', 'runner');
  write('turn/other.js', 'other');
  const found = {
    [page('/index.html')]: 'page',
    [page('/turn/silero_vad.onnx')]: 'model',
    [page('/turn/ort-wasm-simd-threaded.wasm')]: 'runner',
    [sandbox('lib', '/ot.js')]: 'library',
  };
  for (const [url, text] of Object.entries(found)) expect(await ask(url), url).toMatchObject({ status: 200, text });
  const missing = [
    page('/..%2fdata/secret'),
    page('/%2e%2e%2fdata%2fsecret'),
    page('/turn/..%2f..%2fdata%2fsecret'),
    page('/turn/smart-turn-v3.2-cpu.onnx'),
    page('/turn/other.js'),
    page('/sandbox'),
    shellAddress('app', 'other', '/index.html'),
    sandbox('lib', '/..%2findex.html'),
    sandbox('app', '/msg_12345678/12345'),
    sandbox('page', '/a%2Fb'),
    'https://elsewhere.example/index.html',
  ];
  for (const url of missing) expect(await ask(url), url).toMatchObject({ status: 404, text: 'Not found.' });
  expect((await ask(page('/index.html'))).headers['Content-Security-Policy']).toContain("frame-ancestors 'none'");
  expect((await ask(page('/icon.svg'))).headers['Content-Security-Policy']).toContain('sandbox');
  expect(await ask(page('/index.html'), { method: 'POST' })).toMatchObject({ status: 405 });
});

test('an update that another company installs leaves an open window its page', async () => {
  const ui = tempFolder();
  writeFiles(ui, { 'index.html': 'old', 'chunks/old.js': 'part' });
  const addresses = new AppAddresses({ ui, holdsUi: true, data: ui, rpc: {} as never });
  const ask = async (path: string) => {
    const { body } = await addresses.serve({ method: 'GET', url: page(path), headers: {} });
    return String(body);
  };
  expect(await ask('/index.html')).toBe('old');
  rmSync(join(ui, 'chunks'), { recursive: true });
  writeFiles(ui, { 'index.html': 'new' });
  expect([await ask('/chunks/old.js'), await ask('/index.html')]).toEqual(['part', 'old']);
});

test('what an agent made is framed in an origin of its own, and a refusal says whose it is', async () => {
  const { ask, asked } = served();
  const made = await ask(sandbox('app', '/msg_12345678/7'));
  expect(made.text).toContain('<p>made</p>');
  expect(made.headers['Content-Security-Policy']).toMatch(/; sandbox allow-scripts allow-forms$/);
  await ask(sandbox('page', '/my%20page'));
  expect(asked).toEqual([
    ['blocks.appHtml', { messageId: 'msg_12345678', blockIndex: 7 }],
    ['pages.read', { name: 'my page' }],
  ]);
  const unknown = served({ call: async () => throwNotFound('Mini-app') });
  expect(await unknown.ask(sandbox('page', '/x'))).toMatchObject({ status: 404, text: 'This app is not available.' });
  const down = served({ ready: () => Promise.reject(new OstrelError('unavailable', 'no')) });
  expect(await down.ask(sandbox('page', '/x'))).toMatchObject({ status: 503 });
});

test('a stored file that lies on another PC is waited for', async () => {
  const far = served({
    call: async (...[method, params]: unknown[]) => {
      expect([method, params]).toEqual(['files.piece', { id: fileId, offset: 0 }]);
      far.storeFile('film');
      return {} as never;
    },
  });
  expect(await far.ask(shellAddress('ot-file', fileId))).toMatchObject({ status: 200, text: 'film' });
});

test('a stored file comes whole or in one range, by a type that no frame would run', async () => {
  const { ask, storeFile } = served();
  const url = shellAddress('ot-file', fileId);
  expect(await ask(url)).toMatchObject({ status: 404 });
  expect(await ask(shellAddress('ot-file', 'ab'))).toMatchObject({ status: 400, text: 'Invalid file reference.' });
  storeFile('<script>1');
  expect((await ask(url)).headers).toMatchObject({
    'Content-Type': 'application/octet-stream',
    'Content-Security-Policy': expect.stringContaining('sandbox'),
  });
  storeFile('0123456789');
  const ranges: Record<string, [number, string, string]> = {
    'bytes=0-': [206, '0123456789', 'bytes 0-9/10'],
    'bytes=-4': [206, '6789', 'bytes 6-9/10'],
    'bytes=10-': [416, 'Range not satisfiable.', 'bytes */10'],
    'bytes=0-1,4-5': [416, 'Range not satisfiable.', 'bytes */10'],
  };
  for (const [range, [status, text, place]] of Object.entries(ranges)) {
    const answer = await ask(url, { headers: { range } });
    expect(answer, range).toMatchObject({ status, text, headers: { 'Content-Range': place } });
  }
  expect(await ask(url, { method: 'HEAD' })).toMatchObject({ text: '', headers: { 'Content-Length': '10' } });
});
