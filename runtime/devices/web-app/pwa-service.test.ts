import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { newId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { admitColleague, pairPhone } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { SyncSeen } from '../../sync/records/sync-seen.ts';

const phoneInfo = (name: string, pub = toBase64Url(randomBytes(32))) => {
  return { id: newId('dev', 0), name, kind: 'phone' as const, pub, addresses: [] };
};

test('a phone that pairs anew takes the place of its own old rows and of nobody else’s', async () => {
  const services = await testServices();
  const { pwa, clock, people, numbers, pcs } = services;
  const { id: personId } = people.save({ name: 'Ann' });
  const user = numbers.userOf(personId)?.n ?? 0;
  const first = phoneInfo('Pixel');
  const old = pwa.pairPhone({ info: first, user: 1 });
  const anns = pwa.pairPhone({ info: phoneInfo('Pixel'), user, personId });
  expect(pwa.twinsOf('Pixel')).toEqual([]);
  clock.advance(6 * minuteMs);
  const here = pwa.pairPhone({ info: phoneInfo('Pixel'), user: 1 });
  expect(pwa.twinsOf('Pixel').map(({ id, personId: whose }) => [id, whose])).toEqual([
    [old, undefined],
    [anns, personId],
  ]);

  const replacing = pwa.pairPhone({ info: phoneInfo('My Pixel'), user: 1, replaces: [old, anns] });
  const listed = async () => new Set((await pwa.state()).devices.map(({ id }) => id));
  expect(await listed()).toEqual(new Set([here, replacing]));
  const renewed = pwa.pairPhone({ info: phoneInfo('Pixel', pcs.store.get(here)?.publicKey), user: 1 });
  expect(await listed()).toEqual(new Set([replacing, renewed]));
  expect(pcs.store.get(anns)).toMatchObject({ status: 'offline', user });
});

test.each(['phone', 'browser'] as const)('a %s that was given a name is known again by its own', async (kind) => {
  const { pwa, clock, devices } = await testServices();
  const pair = (name: string, ownName: string) =>
    pwa.pairPhone({ info: { ...phoneInfo(name), kind, ownName }, user: 1 });
  const [named, renamed] = [pair('Kitchen', 'Pixel'), pair('Pixel', 'Pixel')];
  pair('Pixel', 'Galaxy');
  devices.rename(renamed, 'Work');
  clock.advance(6 * minuteMs);
  expect(pwa.twinsOf('Pixel', kind).map(({ id, name }) => [id, name])).toEqual([
    [named, 'Kitchen'],
    [renamed, 'Work'],
  ]);
});

test('the list says of the owner’s phone how far it is behind, and of nobody else’s', async () => {
  const services = await testServices();
  const { pwa, people, numbers, db } = services;
  const { id: personId } = people.save({ name: 'Ann' });
  const own = pwa.pairPhone({ info: phoneInfo('Pixel'), user: 1 });
  const anns = pwa.pairPhone({ info: phoneInfo('Pixel'), user: numbers.userOf(personId)?.n ?? 0, personId });
  new SyncSeen(db).raise(numbers.self()?.device ?? 0, { '1.1': 5 });
  const listed = await callMethod(services, 'devices.list', {}, callers.window);
  expect([own, anns].map((id) => listed.find((device) => device.id === id)?.behind)).toEqual([5, undefined]);
});

test('a browser that joins anew at another address may take the place of its old row, and of no phone’s', async () => {
  const { pwa, clock, pcs } = await testServices();
  const browser = () => ({ ...phoneInfo('Chrome'), kind: 'browser' as const });
  const phone = pwa.pairPhone({ info: phoneInfo('Chrome'), user: 1 });
  const old = pwa.pairPhone({ info: browser(), user: 1 });
  expect(pwa.twinsOf('Chrome', 'browser')).toEqual([]);
  clock.advance(6 * minuteMs);
  expect(pwa.twinsOf('Chrome', 'browser').map(({ id }) => id)).toEqual([old]);
  pwa.pairPhone({ info: browser(), user: 1, replaces: [old, phone] });
  expect([old, phone].map((id) => pcs.store.get(id)?.status)).toEqual(['revoked', 'offline']);
});

const subscription = (endpoint: string, keys = {}) => ({
  endpoint,
  keys: { p256dh: toBase64Url(Buffer.alloc(65, 4)), auth: toBase64Url(Buffer.alloc(16)), ...keys },
});

test('a member keeps three subscriptions, at a browser’s own push service only; the owner any', async () => {
  const services = await testServices();
  const { pwa } = services;
  const { personId, deviceId } = admitColleague(services, 'Ann');
  const ann = { kind: 'person', personId, deviceId, role: 'member' } as const;
  const owner = { kind: 'owner', person: true } as const;
  const own = 'https://push.example.org/';
  for (const endpoint of [
    own,
    'https://fcm.googleapis.com:444/a',
    'https://notify.windows.com/',
    'https://x@fcm.googleapis.com/',
  ])
    expect(() => pwa.subscribe(ann, subscription(endpoint))).toThrow('own push service');
  pwa.subscribe(owner, subscription(own));
  for (const endpoint of ['a', 'b', 'c', 'd']) {
    services.clock.advance(1);
    pwa.subscribe(ann, subscription(`https://fcm.googleapis.com/${endpoint}`));
  }
  const kept = pwa.push.subscriptions.list().map(({ data }) => new URL(data.endpoint).pathname);
  expect(kept.sort()).toEqual(['/', '/b', '/c', '/d']);
  expect(await pwa.pushConfig(ann, own)).toMatchObject({ pushReady: true, subscribed: false });
  expect([pwa.unsubscribe(owner), pwa.unsubscribe(ann), pwa.unsubscribe(owner, own)]).toEqual([0, 3, 1]);
});

test.each([
  ['no https', subscription('http://fcm.googleapis.com/')],
  ['no address', subscription('fcm')],
  ['a long endpoint', subscription(`https://fcm.googleapis.com/${'a'.repeat(2000)}`)],
  ['a short key', subscription('https://fcm.googleapis.com/', { p256dh: toBase64Url(Buffer.alloc(64)) })],
  ['no keys', { endpoint: 'https://fcm.googleapis.com/' }],
])('a subscription with %s is refused', async (_, given) => {
  const { pwa } = await testServices();
  expect(() => pwa.subscribe({ kind: 'owner' }, given)).toThrow('Invalid push subscription.');
});

test('notices go only to who may still read them', async () => {
  const services = await testServices();
  const { pwa, people, numbers } = services;
  const ann = admitColleague(services, 'Ann');
  const bob = admitColleague(services, 'Bob');
  const user = numbers.userOf(ann.personId)?.n ?? 0;
  pairPhone(services, 'browser');
  const joinedBrowser = (whose: number, personId?: string) => {
    const info = { ...phoneInfo('Browser'), kind: 'browser' as const };
    pwa.tokenFor({ id: pwa.pairPhone({ info, user: whose, personId }), name: info.name }, personId);
    return info.id;
  };
  const phones = {
    computer: undefined,
    browser: 'browser',
    phone: pwa.pairPhone({ info: phoneInfo('Phone'), user: 1 }),
    annsTablet: ann.deviceId,
    annsPhone: pwa.pairPhone({ info: phoneInfo('Ann’s'), user, personId: ann.personId }),
    joined: joinedBrowser(1),
    annsJoined: joinedBrowser(user, ann.personId),
    bobs: bob.deviceId,
    unknown: 'dev_gone',
  };
  for (const [name, deviceId] of Object.entries(phones))
    pwa.push.subscriptions.save(subscription(`https://push.example.org/${name}`), deviceId);
  const readers = async (personId?: string) =>
    (await pwa.push.ownTargets(personId)).map(({ data }) => data.endpoint.slice(25)).join(' ');
  expect([await readers(), await readers(ann.personId)]).toEqual([
    'computer browser phone joined',
    'annsTablet annsPhone annsJoined',
  ]);

  await pwa.revoke('browser');
  people.removeDevice(ann.personId, ann.deviceId);
  expect([await readers(), await readers(ann.personId)]).toEqual(['computer phone joined', 'annsPhone annsJoined']);
  people.revoke(ann.personId);
  people.revoke(bob.personId);
  expect([await readers(ann.personId), await readers(bob.personId), await readers()]).toEqual([
    '',
    '',
    'computer phone joined',
  ]);
});

test('a push key that cannot be opened is replaced only while nobody relies on it', async () => {
  const services = await testServices();
  const { pwa, kv } = services;
  const lost = { publicKey: 'lost', privateCipher: 'AAAA' };
  kv.set('pwa', 'vapid', lost, 0);
  pwa.push.subscriptions.save(subscription('https://fcm.googleapis.com/'), undefined);
  expect(await pwa.pushConfig({ kind: 'owner' })).toEqual({
    pushReady: false,
    reason: expect.stringContaining('cannot open the web-push key'),
    subscribed: false,
  });

  const next = await testServices();
  next.kv.set('pwa', 'vapid', lost, 0);
  expect((await next.pwa.state()).pushReady).toBe(true);
  expect(next.kv.get('pwa', 'vapid-before-recovery')).toEqual([lost]);
});
