import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PlayedMeetingServer } from '../../../fakes/meeting-server/played-meeting-server.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';
import type { Services } from '../../services.ts';
import { importPrivateKey, newKeyPair, rawPublicKey, signData, verifySignature } from '../../storage/devices/keys.ts';
import { RelayClient } from '../relay/relay-client.ts';
import { PcWaker } from './pc-waker.ts';
import { WakeFile } from './wake-file.ts';
import { wakeKeyOf } from './wake-key.ts';

/** What pairing leaves about another device. */
function know(services: Services, name: string, { publicKey, fingerprint }: Services['identity'], more = {}): void {
  services.pcs.store.upsert({
    id: name,
    name,
    kind: 'pc',
    role: 'home',
    self: false,
    status: 'offline',
    addresses: [],
    caps: {},
    publicKey: toBase64Url(publicKey),
    fingerprint,
    ...more,
  });
  services.pcs.emit(name);
}

async function meeting(): Promise<PlayedMeetingServer> {
  const server = await PlayedMeetingServer.start();
  onTestFinished(() => server.close());
  return server;
}

type Identity = ConstructorParameters<typeof RelayClient>[0]['identity'];

async function guest(
  { url }: PlayedMeetingServer,
  services: Services,
  identity: Identity = services.identity,
  pair = async (_: string, request: unknown): Promise<unknown> => request,
): Promise<RelayClient> {
  const events = { changed() {}, presence() {}, incoming() {}, pair };
  const client = new RelayClient({ identity, log: services.log, clock: services.clock, events });
  onTestFinished(() => client.stop());
  client.setPeers([], true);
  client.configure(url);
  await expect.poll(() => client.state().status).toBe('connected');
  return client;
}

test('a closed PC is woken through the meeting server', async () => {
  const [home, laptop, server] = [await testServices(), await testServices(), await meeting()];
  laptop.settings.update({ devices: { relay: server.url } });
  know(laptop, 'Home', home.identity);
  expect(new WakeFile(laptop).write()).toBe(true);
  const file = join(laptop.paths.data, 'wake.json');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const { v, relay: url, key, pins } = JSON.parse(readFileSync(file, 'utf8'));
  const homeKey = { fp: home.identity.fingerprint, pub: toBase64Url(home.identity.publicKey) };
  expect([v, url, pins]).toEqual([1, server.url, [homeKey]]);

  let relay: RelayClient | undefined;
  home.devices.hooks.waker = new PcWaker(home, () => relay);
  const wake = () => callMethod(home, 'devices.wake', { id: 'Laptop' });
  await expect(wake()).rejects.toThrow('That PC is not one of your linked PCs.');
  know(home, 'Laptop', laptop.identity);
  await expect(wake()).rejects.toThrow('Laptop runs a Tamsel that cannot be woken yet – start it there once.');
  know(home, 'Laptop', laptop.identity, { caps: { wakeKey: wakeKeyOf(laptop).pub } });
  await expect(wake()).rejects.toThrow('this PC is not connected to one');
  relay = await guest(server, home);
  await expect(wake()).rejects.toThrow('Laptop is not waiting at the meeting server');

  // The helper has nothing but the file.
  const asked: unknown[] = [];
  const [fp, boxes] = [sha256Hex(fromBase64Url(key.pub)), new Set<string>()];
  const find = relay.find.bind(relay);
  relay.find = async (id) => {
    const found = await find(id);
    for (const { box } of found) boxes.add(box);
    return found;
  };
  const identity = {
    publicKey: fromBase64Url(key.pub),
    sign: (data: Uint8Array) => signData(importPrivateKey(key.pkcs8), data),
  };
  const helper = async (_: string, request: unknown) => {
    const { op, at, nonce, sig } = request as Record<string, string>;
    const text = Buffer.from(`ot-wake-v1|${fp}|${[...boxes]}|${at}|${nonce}`);
    asked.push([op, verifySignature(fromBase64Url(pins[0].pub), text, fromBase64Url(sig ?? ''))]);
    return { ok: asked.length === 1 };
  };
  await guest(server, laptop, identity, helper);
  expect(await wake()).toEqual({ ok: true });
  expect(asked).toEqual([['wake', true]]);
  await expect(wake()).rejects.toThrow('Laptop did not take the wake.');
});

test("only the leadership's devices may wake this PC, and none where waking is off", async () => {
  const services = await testServices();
  const { settings, clock, numbers, paths } = services;
  const timers = new ManualTimers(clock);
  const file = new WakeFile(services, timers);
  const names = () => {
    const { pins } = JSON.parse(readFileSync(join(paths.data, 'wake.json'), 'utf8'));
    return pins?.map(({ fp }: { fp: string }) => fp);
  };
  const device = (name: string, more = {}) => {
    const publicKey = rawPublicKey(newKeyPair().publicKey);
    know(services, name, { publicKey, fingerprint: name } as Services['identity'], more);
  };
  file.start();
  settings.update({ devices: { relay: 'ws://127.0.0.1:8787' } });
  await timers.pass(2000);
  // What is due starts the app all the same.
  expect(names()).toBeUndefined();

  const ann = services.people.save({ name: 'Ann' }).id;
  device('phone', { kind: 'phone' });
  device('laptop');
  device("Ann's PC", { personId: ann });
  device("Ann's phone", { kind: 'phone', user: numbers.userOf(ann)?.n });
  device('lost', { revokedAt: 1 });
  device("the firm's PC", { joinedAs: 'employee' });
  expect(names()).toBeUndefined();
  await timers.pass(2000);
  expect(names()).toEqual(['laptop', 'phone']);

  settings.update({ devices: { wakeHelper: false } });
  await timers.pass(2000);
  expect(names).toThrow('ENOENT');

  const extras = { network: { wakeFile: file } } as unknown as RpcExtras;
  const bye = (reason: string, scope = callers.desktop) =>
    callMethod(services, 'devices.bye', { reason }, scope, { extras });
  expect(await bye('quit')).toEqual({ ok: true, sleeper: false });
  settings.update({ devices: { wakeHelper: true } });
  expect([await bye('update'), await bye('quit'), names()]).toEqual([
    { ok: true, sleeper: false },
    { ok: true, sleeper: true },
    ['laptop', 'phone'],
  ]);
  await expect(bye('quit', callers.window as never)).rejects.toThrow("the desktop app's own step");
  file.stop();
});
