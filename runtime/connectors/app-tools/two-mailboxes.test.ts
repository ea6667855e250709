import { expect, test } from 'vitest';
import { RandomPost } from '../mail/random/random-post.test-support.ts';
import { openMailbox } from '../mail/tools/mailbox-connector.ts';
import { mailbox, playedCompany } from '../played-apps.test-support.ts';

test('an id leads to the letter of its own mailbox, where another one has the same number', async () => {
  const [shop, home] = [new RandomPost(() => 'fine'), new RandomPost(() => 'fine')];
  shop.receive('From: Eva <eva@y.example>\nSubject: Chairs\nMessage-ID: <1@y.example>\n\nFor Friday?');
  const mail = {
    Shop: { ...mailbox, ...(await shop.open()) },
    Home: { ...mailbox, address: 'dana@home.example', ...(await home.open()) },
  };
  const { services, call, played, restart } = await playedCompany({ mail });
  played.connect = (target, signal) =>
    target.kind === 'mail' ? openMailbox(target, { signal, copyMs: 0 }) : expect.fail('No mailbox');
  await restart();
  await services.apps.idle();
  services.settings.update({ security: { mode: 'trust', message: 'yes' } });
  const read = async (app: string, id: string) => (await call(`app.${app}.read`, { id })).text;

  expect(await read('shop', 'INBOX/7/1')).toContain('Chairs');
  home.receive('From: Tom <tom@y.example>\nSubject: Dinner\nMessage-ID: <2@y.example>\n\nToday?');
  expect(await read('shop', 'INBOX/7/1')).toContain('Home may have a message of this id, too');
  const [id] = /shop:\S+/.exec((await call('app.shop.search')).text) ?? [];
  expect(await read('shop', id!)).toContain('Chairs');

  const reply = await call('app.home.reply', { id, text: 'Yes, ten.' });
  expect([reply.text, shop.delivered, home.delivered]).toEqual([expect.stringContaining('app.shop.read'), [], []]);
});
