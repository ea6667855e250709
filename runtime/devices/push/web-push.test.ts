import { createECDH } from 'node:crypto';
import { expect, test } from 'vitest';
import { toBase64Url } from '../../../machine/encodings.ts';
import { type SitePage, standInSite } from '../../../tests/support/stand-in-site.ts';
import { pairPhone } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { heldKeysNamespace, heldTargetsNamespace } from './web-push.ts';

const p256 = () => {
  const pair = createECDH('prime256v1');
  return { pub: toBase64Url(pair.generateKeys()), priv: toBase64Url(pair.getPrivateKey()) };
};
const subscription = (path: string) => ({
  endpoint: `https://push.example.org/${path}`,
  keys: { p256dh: p256().pub, auth: toBase64Url(Buffer.alloc(16)) },
});

/** Answers each of these paths with the status that it begins with. */
async function pushService(paths: string[]) {
  const answer = (path: string): SitePage => {
    return (response) => response.writeHead(Number(path.slice(0, 3)), { location: '/elsewhere' }).end();
  };
  const { url, requests } = await standInSite(Object.fromEntries(paths.map((path) => [`/${path}`, answer(path)])));
  const services = await testServices({}, { TAMSEL_PUSH_SERVICES: url });
  const taken = () =>
    requests.map(({ path, authorization }) => [path.slice(1), authorization?.split(', k=')[1]]).sort();
  return { taken, services, push: services.pwa.push };
}

const notice = { kind: 'todo', title: 'Sign', body: '', id: 'a', silent: false } as const;

test('a subscription ends when its push service knows it no more, and for no other failure', async () => {
  const paths = ['201', '302', '404', '410', '500'];
  const { taken, services, push } = await pushService(paths);
  for (const path of paths) push.subscriptions.save(subscription(path), undefined);
  expect(await push.notify(notice)).toBe(1);
  expect(taken().map(([path]) => path)).toEqual(paths);
  const left = push.subscriptions.list().map(({ data }) => data.endpoint.slice(-3));
  expect(left.sort()).toEqual(['201', '302', '500']);
  expect(services.log.problems()).toEqual(['push rejected', 'push rejected']);
});

test('a notice is relayed to its person’s devices alone, signed by the key under which each subscribed', async () => {
  const { taken, services, push } = await pushService(['201-window', '410-own', '201-person']);
  const { kv, host, people, numbers, pcs } = services;
  const { id: personId } = people.save({ name: 'Ann' });
  const { id: ceoId } = people.save({ name: 'Bob', role: 'ceo' });
  pairPhone(services, 'own');
  for (const [id, whose] of Object.entries({ anns: personId, bobs: ceoId })) {
    pairPhone(services, id);
    pcs.store.patch(id, { personId: whose });
    services.db.run('UPDATE devices SET user_n = ? WHERE id = ?', [numbers.userOf(whose)?.n ?? 0, id]);
  }
  const [own, anns, bobs] = ['own', 'anns', 'bobs'].map((id) => pcs.store.get(id)?.n);
  const key = p256();
  const cipher = Buffer.from(await host.encrypt(key.priv)).toString('base64');
  kv.set(heldKeysNamespace, key.pub, { cipher }, 0);
  const held = {
    '201-window': {},
    '410-own': { device: own },
    '201-anns': { device: anns },
    '201-bobs': { device: bobs },
    '201-person': { person: personId, device: anns },
    '201-left': { person: personId, device: 99 },
    '201-gone': { device: 99 },
    '201-strange': { key: p256().pub },
  };
  for (const [path, fields] of Object.entries(held)) {
    const data = subscription(path);
    kv.set(heldTargetsNamespace, data.endpoint, { endpoint: data.endpoint, data, key: key.pub, ...fields }, 0);
  }

  expect(await push.relay(notice)).toBe(1);
  expect(taken()).toEqual([
    ['201-window', key.pub],
    ['410-own', key.pub],
  ]);
  expect(push.heldTargets()).toHaveLength(7);

  expect(await push.relay(notice, personId)).toBe(1);
  expect(taken().map(([path]) => path)).toContain('201-person');
});
