import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { ask } from '../../../../tests/support/http-client.ts';
import { testServer } from '../../../../tests/support/test-server.ts';
import { testServices } from '../../../../tests/support/test-services.ts';

const pages = ['index.html', 'sw.js', 'chunks/a.js', 'logo-AB12CD34.png', 'sandbox/frame.html', '100%.txt', 'icon.png'];

/** Each file holds its own name. */
async function served() {
  const services = await testServices();
  const server = await testServer(services);
  const write = (file: string, text: string) => {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  };
  for (const name of [...pages, '.git/config', '../secret']) write(join(server.ui.root, name), name);
  write(join(services.paths.data, 'models/speech/silero-vad/silero_vad.onnx'), 'model');
  return server;
}

test("a path gives its file, the app's own routes give the app, and nothing else is found", async () => {
  const { port } = await served();
  const found = {
    '/': 'index.html',
    '/chats/ch_x?a.b': 'index.html',
    '/100%25.txt': '100%.txt',
    '/turn/silero_vad.onnx': 'model',
    '/favicon.ico': 'icon.png',
  };
  for (const [path, body] of Object.entries(found))
    expect(await ask(port, path), path).toMatchObject({ status: 200, body });
  const missing = [
    '/missing.png',
    '/rpc/x',
    '/chunks',
    '/files/abc',
    '/.git/config',
    '/turn/x',
    '/turn/smart-turn-v3.2-cpu.onnx',
  ];
  const waysOut = [
    '/../secret',
    '/%2e%2e/secret',
    '/chunks/..%2f..%2fsecret',
    '/..%5csecret',
    '/x%00',
    '/%zz',
    '/turn/../../secret',
  ];
  for (const path of [...missing, ...waysOut]) {
    expect(await ask(port, path), path).toMatchObject({ status: 404, json: { error: { message: 'Not found.' } } });
  }
});

test('pages carry their policy, and only files named by their content are kept for long', async () => {
  const { port } = await served();
  const headers = async (path: string) =>
    (await ask(port, path, { method: 'HEAD', headers: { origin: 'https://other.example' } })).headers;
  const forever = 'public, max-age=31536000, immutable';
  const app = await headers('/tasks');
  expect(app).toMatchObject({
    'cache-control': 'no-cache',
    'content-type': 'text/html; charset=utf-8',
    'content-length': '10',
    'x-frame-options': 'DENY',
  });
  expect(app['content-security-policy']).toContain("frame-ancestors 'none'");
  expect(app['content-security-policy']).toContain("script-src 'self'");
  expect((await headers('//%73andbox/frame.html'))['content-security-policy']).toContain('sandbox allow-scripts');
  expect(await headers('/sw.js')).toMatchObject({ 'cache-control': 'no-cache', 'service-worker-allowed': '/' });
  expect((await headers('/chunks/a.js'))['cache-control']).toBe(forever);
  expect(await headers('/logo-AB12CD34.png')).toMatchObject({ 'cache-control': forever, 'content-type': 'image/png' });
  expect(await ask(port, '/', { headers: { 'if-none-match': app.etag } })).toMatchObject({ status: 304, body: '' });
});

test('a phone can copy the pages by their list and in pieces', async () => {
  const { port, ui } = await served();
  expect((await ask(port, '/ui-hashes.json')).json).toEqual({
    files: Object.fromEntries(pages.map((name) => [name, sha256Hex(name)])),
  });
  const size = 1024 * 1024 + 3;
  writeFileSync(join(ui.root, '100%.txt'), 'x'.repeat(size));
  expect((await ui.list())['100%.txt']).toBe(sha256Hex('x'.repeat(size)));
  expect(Buffer.from((await ui.piece('100%.txt', 0))!.data, 'base64').length).toBe(size - 3);
  expect(await ui.piece('100%.txt', size - 3)).toEqual({ data: btoa('xxx'), size });
  for (const name of ['', '../secret', 'chunks', 'none.js']) expect(await ui.piece(name, 0)).toBeUndefined();
});
