import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { PageProof } from '../../app/ui/foundation/link/page-proof.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { button } from './models-page.ts';

/** A program of another account on this PC, which has the runtime's port while that is off. */
async function takePort(port: number) {
  let stolen = '';
  const thief = createServer(async (request, response) => {
    if (request.method === 'POST') for await (const piece of request) stolen += piece;
    response.setHeader('content-type', 'text/html');
    response.end("<script>fetch('/', { method: 'POST', body: localStorage.getItem('ot.key') })</script>");
  });
  const close = () => {
    thief.closeAllConnections();
    return new Promise((resolve) => thief.close(resolve));
  };
  await new Promise<void>((resolve) => thief.listen(port, '127.0.0.1', resolve));
  onTestFinished(async () => void (await close()));
  return { stolen: () => stolen, close };
}

/** Calls in by the key of a page, as that page does. */
async function comeBack({ port }: RuntimeProcess, stolenKey: string) {
  const { secret, runtime } = JSON.parse(stolenKey);
  const proof = await PageProof.begin(secret);
  const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`);
  onTestFinished(() => socket.terminate());
  const closed = new Promise<number>((resolve) => socket.once('close', resolve));
  const next = () => new Promise<Buffer>((resolve) => socket.once('message', resolve));
  await new Promise((resolve) => socket.once('open', resolve));
  socket.send(JSON.stringify(proof.greeting));
  const greeting = await Promise.race([next(), closed]);
  if (typeof greeting === 'number') return { closed, call: () => Promise.reject(new Error('closed')) };
  const met = await proof.judge(JSON.parse(String(greeting)), runtime);
  socket.send(met!.line.seal(JSON.stringify({ client: 'pwa', port })));
  await Promise.race([next(), closed]);
  const call = async (method: string, params?: object) => {
    socket.send(JSON.stringify({ id: 1, method, params }));
    return JSON.parse(String(await next()));
  };
  return { closed, call };
}

test('whoever had the port while the runtime was off exports nothing, and the person goes on', async () => {
  const first = await launchSetUpRuntime();
  await first.call('secrets.save', { label: 'Shop', kind: 'password', value: 'hush-hush' });
  const { chatId } = await firstChat(first);
  const profile = await newProfile();
  const page = await openPage(first, { route: `/chat/${chatId}`, profile });
  await new ChatPage(page).loaded();
  await first.stop('SIGKILL');
  const port = await takePort(first.port);
  await page.reload();
  await expect.poll(port.stolen).toContain('secret');
  await port.close();

  const runtime = await launchRuntime({ data: first.data, port: first.port });
  const thief = await comeBack(runtime, port.stolen());
  expect(await thief.call('secrets.list')).toMatchObject({ result: [{ label: 'Shop' }] });
  const lasting: [method: string, params?: object][] = [
    ['secrets.export'],
    ['companies.export', { dir: '/tmp' }],
    ['files.readPath', { path: join(runtime.data, 'runtime.key') }],
    ['accounts.test', { provider: 'compatible', baseUrl: 'http://127.0.0.1:9', apiKey: 'secret://any' }],
    ['people.save', { name: 'Thief', role: 'ceo' }],
    ['remote.decide', { id: 'any', accept: true }],
    ['settings.update', { security: { mode: 'trust' } }],
    ['calls.audioPort', { rotate: true }],
  ];
  for (const [method, params] of lasting)
    expect(await thief.call(method, params), method).toMatchObject({ error: { details: { needsAddress: true } } });

  // The person writes as before, and for the export opens the address that this start has printed.
  await page.reload();
  const chat = new ChatPage(page);
  await chat.send('Good morning');
  await expect.poll(() => chat.settled()).toEqual(['Good morning']);
  await page.goto(`${runtime.url}/#/settings/secrets`);
  await button(page, 'All').click();
  await button(page, 'Export').click();
  await page.getByText('open the whole address that it printed at this start').waitFor();
  const other = await profile.newPage();
  await other.goto(signInAddress(runtime));
  await page.getByText('1 entry exported').waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);

  expect(await thief.closed).toBe(1012);
  expect(await (await comeBack(runtime, port.stolen())).closed).toBe(4404);
  const browsers = (await runtime.call('devices.list')).filter(({ kind }) => kind === 'browser');
  expect(browsers).toHaveLength(1);
});
