import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Dovecot, startDovecot } from '../mail/dovecot.ts';
import { composed, judge, openPostOffice, type PostOffice } from '../mail/post-office.ts';
import { agentAtWork, refOf } from './agent-at-work.ts';
import { type Site, startWebmail, startWiki, wikiLogin } from './real-sites.ts';

let dovecot: Dovecot;
let office: PostOffice;
let webmail: Site;
let wiki: Site;

beforeAll(async () => {
  dovecot = await startDovecot();
  office = await openPostOffice(dovecot.login('anna').password);
  [webmail, wiki] = await Promise.all([startWebmail(dovecot.imap, office.smtp), startWiki()]);
});

afterAll(() => Promise.all([webmail?.stop(), wiki?.stop(), office?.close(), dovecot?.stop()]));

test('an agent answers a mail with a file once the person agrees to what it sends', async () => {
  const question = await composed({
    from: 'Ben Öz <ben@shop.test>',
    to: 'anna@shop.test',
    subject: 'Price list?',
    text: 'Our stock is in the file.',
    attachments: [{ filename: 'Übersicht.csv', content: 'blue cup,42' }],
  });
  dovecot.fill('anna', [question]);
  const { runtime, use, allow, finish, saveLogin } = await agentAtWork();
  await runtime.call('settings.update', { security: { message: 'ask' } });
  const { password } = dovecot.login('anna');
  const login = await saveLogin('anna', password);
  const workspace = join(runtime.data, 'workspace');
  writeFileSync(join(workspace, 'prices.csv'), 'blue cup,12.50');

  const start = await use('browser.open', { url: webmail.url });
  const inbox = await use('browser.batch', {
    steps: [
      { action: 'fill', ref: refOf(start, 'textbox "Username"'), value: login.user },
      { action: 'fill', ref: refOf(start, 'textbox "Password"'), value: login.password },
      { action: 'click', ref: refOf(start, 'button "Login"'), submit: true },
    ],
  });
  expect(inbox).toContain('anna@shop.test');
  const mail = await use('browser.act', { action: 'click', ref: refOf(inbox, 'link "Price list?"') });
  expect(mail).toContain('Our stock is in the file.');
  const download = await use('browser.act', { action: 'click', ref: refOf(mail, 'link "Übersicht.csv') });
  const saved = /Downloaded to (\S+) in the workspace/.exec(download)?.[1] ?? '';
  expect(readFileSync(join(workspace, saved), 'utf8')).toBe('blue cup,42');

  const reply = await use('browser.act', { action: 'click', ref: refOf(mail, 'button "Reply"') });
  const popUp = await use('browser.act', { action: 'click', ref: refOf(reply, 'button "Open in new window"') });
  expect(popUp).toContain('(now in tab t2)');
  const sending = use('browser.batch', {
    steps: [
      { action: 'upload', ref: refOf(popUp, 'button "Attach a file"'), files: ['prices.csv'] },
      { action: 'fill', ref: refOf(popUp, 'textbox "Message Body"'), value: 'Here it is.' },
      { action: 'click', ref: refOf(popUp, 'button "Send"'), submit: true },
    ],
  });
  const asked = await allow();
  expect(asked).toContain('click "Send" would send a message');
  expect(asked).toContain('In "To": Ben Öz <ben@shop.test>');
  expect(asked).toContain('In "Message Body": Here it is.');
  await sending;
  await expect.poll(() => office.delivered).toHaveLength(1);
  const sent = await judge(office.delivered[0]!.raw);
  expect(sent.text.trim()).toBe('Here it is.');
  expect(sent.attachments.map(({ content }) => String(content))).toEqual(['blue cup,12.50']);
  await finish();
  expect(JSON.stringify(runtime.log())).not.toContain(password);
});

test('an agent deletes the letter that it read, though others arrive meanwhile', async () => {
  const letter = (subject: string) =>
    composed({ from: 'shop@shop.test', to: 'carl@shop.test', subject, text: 'Hello' });
  dovecot.fill('carl', [await letter('Price list'), await letter('Newsletter')]);
  const { use, finish, saveLogin } = await agentAtWork();
  const login = await saveLogin('carl', dovecot.login('carl').password);
  const start = await use('browser.open', { url: webmail.url });
  await use('browser.batch', {
    steps: [
      { action: 'fill', ref: refOf(start, 'textbox "Username"'), value: login.user },
      { action: 'fill', ref: refOf(start, 'textbox "Password"'), value: login.password },
      { action: 'click', ref: refOf(start, 'button "Login"'), submit: true },
    ],
  });
  await use('browser.wait', { text: 'Newsletter' });
  const inbox = await use('browser.snapshot', {});
  const opened = await use('browser.act', { action: 'click', ref: refOf(inbox, 'link "Newsletter"') });
  // Roundcube shows no letter that comes while it still marks another one as read, but all of them with the next.
  for (let list = ''; !list.includes('Photos from Mum'); list = await use('browser.snapshot', {})) {
    dovecot.fill('carl', [await letter('Photos from Mum')]);
    await use('browser.act', { action: 'click', ref: refOf(inbox, 'button "Refresh"') });
    await use('browser.wait', { text: 'Photos from Mum' });
  }
  await use('browser.act', { action: 'click', ref: refOf(opened, 'button "Delete"') });
  const left = await use('browser.snapshot', {});
  for (const subject of ['Photos from Mum', 'Price list']) expect(left).toContain(subject);
  expect(left).not.toContain('link "Newsletter"');
  await finish();
});

test('an agent writes a page of a wiki, past the dialog that stands before it', async () => {
  const { use, finish, saveLogin } = await agentAtWork();
  const login = await saveLogin(wikiLogin.user, wikiLogin.password);
  const start = await use('browser.open', { url: `${wiki.url}/index.php?title=Special:UserLogin&returnto=Stock` });
  const page = await use('browser.batch', {
    steps: [
      { action: 'fill', ref: refOf(start, 'textbox "Username"'), value: login.user },
      { action: 'fill', ref: refOf(start, 'textbox "Password"'), value: login.password },
      { action: 'click', ref: refOf(start, 'button "Log in"'), submit: true },
    ],
  });
  expect(page).toContain('link "Admin"');
  await use('browser.act', { action: 'click', ref: refOf(page, 'link "create this page"') });
  const greeted = await use('browser.wait', { text: 'Start editing' });
  const editor = await use('browser.act', { action: 'click', ref: refOf(greeted, 'button "Start editing"') });
  const written = await use('browser.batch', {
    steps: [
      { action: 'fill', ref: refOf(editor, 'textbox "Wikitext source editor"'), value: 'We have 42 blue cups.' },
      { action: 'click', ref: refOf(editor, 'button "Save page"') },
    ],
  });
  expect(written).toContain('paragraph');
  await finish();
  expect(await (await fetch(`${wiki.url}/index.php?title=Stock&action=raw`)).text()).toBe('We have 42 blue cups.');
});
