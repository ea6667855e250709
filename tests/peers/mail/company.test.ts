import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ImapConnection } from '../../../runtime/connectors/mail/imap/imap-connection.ts';
import { logIn } from '../../../runtime/connectors/mail/imap/login-guard.ts';
import { talkToModel } from '../../support/talk-to-model.ts';
import { startDovecot } from './dovecot.ts';
import { deliveryReport, openPostOffice } from './post-office.ts';

test('an agent hears of its letter that came back, and the person of a changed password until it is put in', async () => {
  const dovecot = await startDovecot();
  onTestFinished(() => dovecot.stop());
  const address = 'ann@x.de';
  const { password } = dovecot.login(address);
  const office = await openPostOffice(password);
  onTestFinished(() => office.close());
  const { runtime, page, model, say, runsAre } = await talkToModel();
  const keep = (word: string) => {
    const mailbox = { address, password: word, imap: dovecot.imap, smtp: office.smtp };
    writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: mailbox } }));
  };
  const status = async () => (await page.call('apps.list'))[0]?.status;
  keep(password);
  await expect.poll(status).toBe('ok');

  const letter = { to: 'bob@x.de', subject: 'Offer', text: 'Here it is.' };
  model.reply(
    { tool: 'tools.call', args: { name: 'app.studio.send', args: letter } },
    'Sent.',
    'Bob has another address.',
  );
  await say('Send bob@x.de the offer');
  await runsAre('done');
  dovecot.fill(address, [deliveryReport(office.delivered.at(-1)!.raw, 'failed')]);
  await runsAre('done', 'done');
  expect(JSON.stringify(model.requests.at(-1))).toContain('did not arrive, says a report that came by mail');

  const todos = async () =>
    (await page.call('tasks.list', {}))
      .filter(({ title }) => title.includes('Studio'))
      .map((one) => `${one.status} ${one.title}`);
  dovecot.changePassword('another');
  await expect
    .poll(() => page.call('apps.reconnect', { id: 'studio', name: 'Studio', transport: 'mail' }))
    .toMatchObject({ status: 'signin' });
  await expect.poll(todos).toEqual(['open New password for Studio']);
  keep('another');
  await expect.poll(status).toBe('ok');
  await expect.poll(todos).toEqual(['done New password for Studio']);
});

test('the person hears of a full mailbox, until there is room', async () => {
  const dovecot = await startDovecot({ room: '1M' });
  onTestFinished(() => dovecot.stop());
  const address = 'ann@x.de';
  const login = dovecot.login(address);
  const { runtime, page } = await talkToModel();
  const mailbox = { address, password: login.password, imap: dovecot.imap, smtp: dovecot.imap };
  writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: mailbox } }));
  const app = async () => (await page.call('apps.list'))[0];
  await expect.poll(async () => (await app())?.status).toBe('ok');

  const other = await ImapConnection.open(dovecot.imap);
  await logIn(other, login);
  await other.command(['APPEND INBOX', Buffer.from(`Subject: Large\r\n\r\n${`${'x'.repeat(70)}\r\n`.repeat(14_300)}`)]);
  const todos = async () => (await page.call('tasks.list', {})).map(({ status, title }) => `${status} ${title}`);
  await expect.poll(todos).toContain('open Make room in Studio');
  expect((await app())?.full).toBe('The mailbox is 98 % full.');

  await other.command(['SELECT INBOX']);
  await other.command(['UID STORE 1 +FLAGS (\\Deleted)']);
  await other.command(['EXPUNGE']);
  await other.logout();
  await page.call('apps.reconnect', { id: 'studio', name: 'Studio', transport: 'mail' });
  await expect.poll(todos).toContain('done Make room in Studio');
});
