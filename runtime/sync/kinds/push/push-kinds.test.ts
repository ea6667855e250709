import { createECDH } from 'node:crypto';
import { expect, test } from 'vitest';
import { toBase64Url } from '../../../../machine/encodings.ts';
import { type SitePage, standInSite } from '../../../../tests/support/stand-in-site.ts';
import { pairPhone } from '../../../../tests/support/test-server.ts';
import { DeviceTokens } from '../../../storage/devices/device-tokens.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';

const subscription = (endpoint: string) => {
  const p256dh = toBase64Url(createECDH('prime256v1').generateKeys());
  return { endpoint, keys: { p256dh, auth: toBase64Url(Buffer.alloc(16)) } };
};
const notice = { kind: 'todo', title: 'Sign', body: '', id: 'a', silent: false } as const;

/** As the notifier does on the PC where a notice arises. */
const notify = async ({ pwa: { push } }: TestPc) => (await push.notify(notice)) + (await push.relay(notice));

test('any PC reaches a phone that subscribed at another one, and one that subscribed at both hears it once', async () => {
  const taken: SitePage = (response) => response.writeHead(201).end();
  const site = await standInSite({ '/home': taken, '/laptop': taken });
  const { home, laptop, meet } = await twoPcs((...pcs) => Promise.all(pcs.map(({ pwa }) => pwa.push.key())), {
    TAMSEL_PUSH_SERVICES: site.url,
  });
  pairPhone(home, 'phone');
  home.pwa.push.subscriptions.save(subscription('https://push.example.org/home'), 'phone');
  await home.pwa.emit();
  expect(await meet()).toEqual([]);
  expect(await notify(laptop)).toBe(1);

  new DeviceTokens(laptop.db, laptop.clock).issueDevice('phone');
  laptop.pwa.push.subscriptions.save(subscription('https://push.example.org/laptop'), 'phone');
  await laptop.pwa.emit();
  await meet();
  site.requests.length = 0;
  expect([await notify(home), await notify(laptop)]).toEqual([1, 1]);
  expect(site.requests.map(({ path }) => path)).toEqual(['/home', '/laptop']);

  await home.pwa.revoke('phone');
  await meet();
  expect(laptop.pwa.push.heldTargets()).toEqual([]);
});
