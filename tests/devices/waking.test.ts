import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../common/time/clock.ts';
import { MeetingServer } from '../../fakes/meeting-server/meeting-server.ts';
import { RelayClient } from '../../runtime/devices/relay/relay-client.ts';
import { fromBase64Url } from '../../runtime/storage/devices/encodings.ts';
import { importPrivateKey, signData } from '../../runtime/storage/devices/keys.ts';
import { memoryLog } from '../support/memory-log.ts';
import { twoPcs } from './two-pcs.ts';

test('a PC whose app was closed is woken from another one', async () => {
  const server = await MeetingServer.start();
  onTestFinished(() => server.close());
  const [home, laptop] = await twoPcs();
  for (const pc of [home, laptop]) await pc.call('settings.update', { devices: { relay: server.url } });
  await laptop.call('remote.connect', { code: (await home.call('remote.state')).self.myId });
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true });
  const other = async () => (await home.call('devices.list')).find(({ self }) => !self);
  await expect.poll(async () => (await other())?.caps.wakeKey).toEqual(expect.any(String));
  const record = () => JSON.parse(readFileSync(join(laptop.data, 'wake.json'), 'utf8'));
  await expect.poll(() => record().pins).toHaveLength(1);
  await laptop.stop();
  const wake = async () => home.call('devices.wake', { id: (await other())?.id });
  await expect(wake()).rejects.toThrow('is not waiting at the meeting server');

  // The helper that the desktop app leaves behind.
  const { relay, key } = record();
  const asked: unknown[] = [];
  const helper = new RelayClient({
    identity: {
      publicKey: fromBase64Url(key.pub),
      sign: (data) => signData(importPrivateKey(key.pkcs8), data),
    },
    log: memoryLog(),
    clock: systemClock,
    events: { changed() {}, presence() {}, incoming() {}, pair: async (_, ask) => ({ ok: asked.push(ask) > 0 }) },
  });
  onTestFinished(() => helper.stop());
  helper.setPeers([], true);
  helper.configure(relay);
  await expect.poll(() => helper.state().status).toBe('connected');
  expect(await wake()).toEqual({ ok: true });
  expect(asked).toMatchObject([{ op: 'wake' }]);
});
