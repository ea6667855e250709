import { expect, test } from 'vitest';
import { crashAndRestart } from '../support/runtime.ts';
import { ask, company, join } from './danas-company.ts';

test('a phone pairs and works as its person’s, until the same phone pairs anew in its place', async () => {
  const { home, phone } = await company();
  const [old, anew] = [phone(), phone()];
  expect(await join(home, old, { name: 'Ann' })).toMatchObject({ status: 'accepted' });
  const ofId = async (id: string) => (await home.call('devices.list')).find((device) => device.id === id);
  expect(await ofId(old.id)).toMatchObject({ kind: 'phone', status: 'offline' });

  const link = await old.dial();
  expect(await link.call('session.info')).toMatchObject({ kind: 'person', person: { name: 'Ann' } });
  await expect.poll(async () => (await ofId(old.id))?.status).toBe('online');
  const keys = { p256dh: Buffer.alloc(65, 4).toString('base64url'), auth: Buffer.alloc(16).toString('base64url') };
  const subscribe = (endpoint: string) => link.call('pwa.pushSubscribe', { subscription: { endpoint, keys } });
  expect(await subscribe('https://10.0.0.1/push')).toBe("Notifications need the browser's own push service.");
  expect(await subscribe('https://fcm.googleapis.com/ann')).toEqual({ ok: true });
  expect(await link.call('pwa.state')).toBe('This device is not allowed to do that.');

  const lastSeenLongAgo = () =>
    home.withData((db) => db.run('UPDATE devices SET last_seen_at = 1 WHERE id = ?', [old.id]));
  lastSeenLongAgo();
  const { asked, id } = await ask(home, anew);
  const replaces = async () => (await home.call('remote.state')).incoming[0]?.replaces;
  expect(await replaces()).toBeUndefined();
  link.socket.close();
  await expect.poll(async () => (await ofId(old.id))?.status).toBe('offline');
  lastSeenLongAgo();
  expect(await replaces()).toEqual([expect.objectContaining({ id: old.id, lastSeenAt: 1 })]);
  const personId = (await replaces())?.[0]?.personId;
  await home.call('remote.decide', { id, accept: true, personId, replaces: [old.id] });
  expect(await anew.collect(asked)).toMatchObject({ status: 'accepted', grant: { phone: { deviceId: anew.id } } });
  await expect(old.dial().then((again) => again.call('session.info'))).rejects.toThrow('closed 4003');
  expect([await ofId(old.id), (await ofId(anew.id))?.userName]).toEqual([undefined, 'Ann']);
  expect(home.withData((db) => db.all('SELECT * FROM push_subscriptions'))).toEqual([]);
  expect(home.problems()).toEqual([]);
});

test('another CEO’s PC hears which phone asks to join, but nothing of the phones that others have', async () => {
  const { home, phone, pc } = await company();
  const [danas, anns] = [phone(), pc()];
  await join(home, danas, 1);
  home.withData((db) => db.run('UPDATE devices SET last_seen_at = 1 WHERE id = ?', [danas.id]));
  await join(home, anns, { name: 'Ann', role: 'ceo' });
  const link = await anns.dial();
  await link.call('ping');

  const { id } = await ask(home, phone());
  expect((await home.call('remote.state')).incoming[0]?.replaces).toHaveLength(1);
  const shown = async (): Promise<object> => {
    const { method, params } = await link.receive();
    const [request] = method === 'remote.requests' ? (params as { requests: object[] }).requests : [];
    return request ?? shown();
  };
  const request = await shown();
  expect(request).toMatchObject({ id, deviceKind: 'phone' });
  expect(request).not.toHaveProperty('replaces');
});

test('a PC that lost its power counts no phone as seen since', async () => {
  const { home, phone } = await company();
  const pixel = phone();
  await join(home, pixel, 1);
  await (await pixel.dial()).call('session.info');
  home.withData((db) => db.run('UPDATE devices SET last_seen_at = 1 WHERE id = ?', [pixel.id]));
  const again = await crashAndRestart(home);
  const seen = async () => (await again.call('devices.list')).find(({ id }) => id === pixel.id);
  await expect.poll(seen).toMatchObject({ status: 'offline', lastSeenAt: 1 });
});
