import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { networkInterfaces } from 'node:os';
import { expect, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { systemClock } from '../../common/time/clock.ts';
import { sha256Hex } from '../../machine/encodings.ts';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { colleagueToken } from '../support/colleague.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage, ownKey, phoneScreen, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { recordLine } from './recorded-line.ts';

// Who listens, stands in for the runtime or sends a link gets into nobody's company, and reads nothing of it.

const picture = () => ({ name: 'picture.png', dataBase64: sample('picture.png').toString('base64') });

/** Every word of what an attacker heard that could be a token, tried wherever the runtime takes one. */
async function whatSignsIn(runtime: RuntimeProcess, heard: string, fileId: string): Promise<string[]> {
  const words = [...new Set(heard.match(/[\w.~+/=-]{16,}/g))].flatMap((word) => [word, word.split('=').at(-1) ?? '']);
  expect(words.length).toBeGreaterThan(3);
  const opened: string[] = [];
  for (const word of words) {
    const attempts = [
      fetch(`${runtime.url}/rpc`, {
        method: 'POST',
        headers: { authorization: `Bearer ${word}` },
        body: '{"method":"session.info"}',
      }),
      ...['ticket', 'token'].map((name) => fetch(`${runtime.url}/files/${fileId}?${name}=${encodeURIComponent(word)}`)),
    ];
    if ((await Promise.all(attempts)).some(({ ok }) => ok)) opened.push(word);
  }
  return opened;
}

/** What the runtime closes a socket with that says the same as an earlier one. */
async function replay(port: number, host: string, frames: (string | Buffer)[]): Promise<number> {
  const socket = new WebSocket(`ws://${host}:${port}/ws`);
  await once(socket, 'open');
  const closed = once(socket, 'close');
  for (const frame of frames) socket.send(frame);
  return (await closed)[0];
}

test('whoever takes the port while the runtime is away is told nothing by an open tab', async () => {
  const runtime = await launchSetUpRuntime();
  const { agentId, chatId } = await firstChat(runtime);
  const { id: fileId } = await runtime.call('files.upload', picture());
  await runtime.call('agents.update', {
    id: agentId,
    patch: { avatar: { kind: 'image', value: fileId }, status: 'paused' },
  });
  const profile = await newProfile({ serviceWorkers: 'allow' });
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  await ownKey(page);
  // From then on the tab has all its code, and asks nobody else for it.
  await page.evaluate(() => navigator.serviceWorker.ready);
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  const face = page.locator(`img[src*="${fileId}"]`).first();
  await face.waitFor();
  await runtime.stop();

  const heard: string[] = [];
  const frames: (string | Buffer)[] = [];
  const impostor = createServer(({ url, rawHeaders }, response) => {
    heard.push(`${url} ${rawHeaders.join(' ')}`);
    response.writeHead(200, { 'content-type': 'image/png' }).end();
  });
  const made = 'A'.repeat(42);
  new WebSocketServer({ server: impostor }).on('connection', (socket, { url, rawHeaders }) => {
    heard.push(`${url} ${rawHeaders.join(' ')}`);
    socket.on('message', (data: Buffer, isBinary) => {
      heard.push(String(data));
      frames.push(isBinary ? data : String(data));
      socket.send(JSON.stringify({ key: `${made}E`, eph: `${made}I`, proof: made.slice(20) }));
    });
  });
  await once(impostor.listen(runtime.port, '127.0.0.1'), 'listening');
  await expect.poll(() => frames.length).toBeGreaterThan(1);
  // Pictures are asked for by their plain addresses.
  await page.evaluate(
    (id) =>
      fetch(document.querySelector<HTMLImageElement>(`img[src*="${id}"]`)?.src ?? `/files/${id}`, { cache: 'reload' }),
    fileId,
  );
  impostor.closeAllConnections();
  await new Promise((resolve) => impostor.close(resolve));
  expect(heard.join()).toContain('/files/');
  // The browser itself may look for a newer worker at any time.
  expect(heard.filter((request) => !request.startsWith('/sw.js')).join()).not.toContain('.js');

  const back = await launchRuntime({ data: runtime.data, port: runtime.port });
  expect(await whatSignsIn(back, heard.join('\n'), fileId)).toEqual([]);
  expect(await replay(back.port, '127.0.0.1', [...frames.slice(0, 1), Buffer.alloc(40)])).toBe(4401);
  await new ChatPage(page).send('Back again');
  await expect.poll(() => new ChatPage(page).settled()).toEqual(['Back again']);
});

test('whoever holds the port and passes all on to the runtime reads nothing, and says nothing', async () => {
  const runtime = await launchSetUpRuntime();
  const { agentId, chatId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const page = await openPage(runtime, { route: `/chat/${chatId}` });
  await ownKey(page);
  await runtime.stop();
  let elsewhere: RuntimeProcess | undefined;
  const line = await recordLine(
    { host: '127.0.0.1', port: () => elsewhere?.port },
    { host: '127.0.0.1', port: runtime.port },
  );
  elsewhere = await launchRuntime({ data: runtime.data, port: runtime.port });
  expect(elsewhere.port).not.toBe(runtime.port);

  const chat = new ChatPage(page);
  await chat.send('The safe is open');
  await expect.poll(() => chat.settled()).toEqual(['The safe is open']);
  const connections = line.sent.length;
  const call = Buffer.from('{"id":9000,"method":"session.info"}');
  line.inject(Buffer.concat([Buffer.from([0x81, 0x80 | call.length, 0, 0, 0, 0]), call]));
  await expect.poll(() => line.sent.length).toBeGreaterThan(connections);
  await chat.send('Still here');
  await expect.poll(() => chat.settled()).toEqual(['The safe is open', 'Still here']);
  expect(line.bytes().toString('latin1')).not.toMatch(/safe is open|Still here|allowedMethods/);
});

test('a phone that was paired before gets a key at its next visit, and a listener in its network gets nothing', async () => {
  const lan = Object.values(networkInterfaces())
    .flat()
    .find((at) => at?.family === 'IPv4' && !at.internal)?.address;
  expect(lan).toBeDefined();
  const host = lan ?? '';
  const runtime = await launchSetUpRuntime({ env: { OSTREL_TEST_LAN: '1' } });
  await runtime.call('pwa.enable', { enabled: true, bind: 'lan' });
  const isOpen = () =>
    fetch(`http://${host}:${runtime.port}/`).then(
      ({ ok }) => ok,
      () => false,
    );
  await expect.poll(isOpen).toBe(true);
  const { agentId, chatId } = await firstChat(runtime);
  const { id: fileId } = await runtime.call('files.upload', picture());
  await runtime.call('agents.update', {
    id: agentId,
    patch: { avatar: { kind: 'image', value: fileId }, status: 'paused' },
  });
  const token = runtime.withData((db) => {
    addBrowserDevice(db, { deviceId: 'dev_phone001', name: 'Phone', at: Date.now() });
    return new DeviceTokens(db, systemClock).issueDevice('dev_phone001');
  });
  const line = await recordLine({ host, port: () => runtime.port });

  const origin = `http://${host}:${line.port}`;
  const localStorage = [{ name: 'ot.token', value: token }];
  const profile = await newProfile({
    ...phoneScreen,
    storageState: { cookies: [], origins: [{ origin, localStorage }] },
  });
  const page = await profile.newPage();
  await page.goto(`${origin}/#/chat/${chatId}`);
  const chat = new ChatPage(page);
  const send = async (text: string) => {
    await chat.field.fill(text);
    await page.getByRole('button', { name: 'Send', exact: true }).click();
  };
  await send('The safe is open');
  await expect.poll(() => chat.settled()).toEqual(['The safe is open']);
  expect(await page.evaluate(() => [isSecureContext, globalThis.localStorage.getItem('ot.token')])).toEqual([
    false,
    null,
  ]);
  await expect(runtime.call('session.info', {}, token)).rejects.toThrow();

  await page.locator('.avatar img[src^="blob:"]').first().waitFor();
  await page.locator('.composer input[type=file]').setInputFiles('runtime/media/samples/letter.pdf');
  await page.getByRole('button', { name: 'Remove letter.pdf' }).waitFor();
  await send('Read this');
  await expect.poll(() => chat.settled()).toHaveLength(2);
  await page.reload();
  // The lines that it has kept show before it is signed in again.
  await send('And back');
  await expect.poll(() => chat.settled()).toHaveLength(3);

  const heard = line.bytes().toString('latin1');
  const letter = sample('letter.pdf').toString('base64').slice(0, 40);
  for (const secret of [token, sha256Hex(token), 'The safe is open', letter, 'GET /files/'])
    expect(heard, secret).not.toContain(secret);
  const calls = line.sent.map((sent) => Buffer.concat(sent)).filter((sent) => sent.includes('GET /ws'));
  expect(calls.length).toBeGreaterThan(1);
  for (const bytes of calls) expect(await sendAgain(host, runtime.port, bytes)).toMatch(/unauthorized|unknown here/);
});

/** Gives what the server says to the very bytes of an earlier connection. */
async function sendAgain(host: string, port: number, bytes: Buffer): Promise<string> {
  const socket = connect({ host, port, localAddress: host });
  let said = '';
  socket.on('data', (data) => (said += data.toString('latin1'))).on('error', () => {});
  const closed = once(socket, 'close');
  socket.write(bytes);
  await closed;
  return said;
}

test('a link with a colleague’s token asks before the owner’s tab goes on as that colleague', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('people.save', { name: 'Max' });
  const token = colleagueToken(runtime, id);
  const profile = await newProfile();
  const page = await openPage(runtime, { route: '/chats', profile });
  const key = await ownKey(page);
  const link = signInAddress({ url: runtime.url, token }, '/chats');
  const asked = page.getByText('A link wants to sign this browser in as Max.');

  await page.evaluate((address) => void (location.href = address), link);
  await asked.waitFor();
  await page.getByRole('button', { name: 'Stay signed in' }).click();
  await asked.waitFor({ state: 'detached' });
  await page.goto('about:blank');
  await page.goto(link);
  await asked.waitFor();
  expect(await ownKey(page)).toBe(key);
  await page.getByRole('button', { name: 'Sign in as Max' }).click();
  await expect.poll(() => ownKey(page)).not.toBe(key);
});
