import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import { ImapConnection } from '../../../runtime/connectors/mail/imap/imap-connection.ts';
import { imapLogin } from '../../../runtime/connectors/mail/imap/login-guard.ts';
import { testMailTarget } from '../../../runtime/connectors/mail/mail-target.test-support.ts';
import type { MailTarget } from '../../../runtime/connectors/mail/mail-target.ts';
import { buildMessage } from '../../../runtime/connectors/mail/mime/build-message.ts';
import { letterText } from '../../../runtime/connectors/mail/mime/letter-text.ts';
import { openMailbox } from '../../../runtime/connectors/mail/tools/mailbox-connector.ts';
import { type Dovecot, startDovecot } from './dovecot.ts';
import { composed, deliveryReport, japanese, judge, openPostOffice, type PostOffice } from './post-office.ts';

let dovecot: Dovecot;
const offices = {} as Record<MailServer['tls'], PostOffice>;

beforeAll(async () => {
  dovecot = await startDovecot();
  const { password } = dovecot.login('');
  for (const tls of ['implicit', 'starttls'] as const) offices[tls] = await openPostOffice(password, tls);
});

afterAll(async () => {
  await dovecot?.stop();
  for (const office of Object.values(offices)) await office.close();
});

/** The record of a tool's answer; each tool fills in some of it. */
interface Answered {
  id: string;
  messageId: string;
  messages: { id: string; subject: string; from: string; unread: boolean; automatic?: string; snippet: string }[];
  notes: string[];
  attachments: object[];
}

let users = 0;

/** A new mailbox. Its tools are called as an agent calls them. */
async function mailbox(tls: MailServer['tls'] = 'implicit', more: Partial<MailTarget> = {}, copyMs = 0) {
  const user = `ann${++users}`;
  const address = `${user}@x.de`;
  const [imap, office] = [tls === 'implicit' ? dovecot.imap : dovecot.starttls, offices[tls]];
  const login = async () => dovecot.login(user);
  const watched = testMailTarget(imap, { address, smtp: office.smtp, login, ...more });
  const open = async () => {
    const connector = await openMailbox(watched.target, { copyMs });
    onTestFinished(() => connector.close());
    return connector;
  };
  const connector = await open();
  const call = async (name: string, args = {}) => {
    const { content, structuredContent, isError } = await connector.callTool(name, args);
    const text = content.map((item) => (item.type === 'text' ? item.text : '')).join('');
    return { ...(structuredContent as Answered), text, isError };
  };
  /** Puts a mail into the inbox, as the mail server of somebody else would. */
  const receive = (raw: Buffer, flags = '') => elsewhere(['APPEND INBOX', `(${flags})`, raw]);
  /** As another program of the mailbox's owner does it. */
  const elsewhere = async (...commands: (string | Buffer)[][]) => {
    const other = await ImapConnection.open(imap);
    await imapLogin(other, watched.target);
    for (const command of commands) await other.command(command);
    await other.logout();
  };
  return { ...watched, user, address, office, connector, open, call, receive, elsewhere };
}

test('a search finds the mail that has come since the last one', async () => {
  const { call, receive } = await mailbox();
  const mail = (subject: string) => composed({ from: 'bob@x.de', to: 'ann@x.de', subject, text: 'Hi' });
  for (const subject of ['First', 'Second']) {
    await receive(await mail(subject));
    const { messages } = await call('search', { unread: true });
    expect(messages.map((message) => message.subject)).toEqual([subject]);
    await call('mark', { id: messages[0]?.id, read: true });
  }
});

test('while the inbox is open, letters come, others move them, and folders are made', async () => {
  const { call, news, receive, elsewhere } = await mailbox();
  await receive(await composed({ from: 'bob@x.de', subject: 'First', text: 'Hi' }));
  const [{ id: first } = { id: '' }] = (await call('search')).messages;
  await receive(await composed({ from: 'bob@x.de', subject: 'Second', text: 'Hello' }));
  await expect.poll(() => news.at(-1)?.subject).toBe('Second');
  const second = { id: news.at(-1)?.messageIds?.at(-1) };
  expect((await call('read', second)).text).toContain('Hello');

  await elsewhere(['CREATE Bills'], ['SELECT INBOX'], ['UID MOVE 1 Bills']);
  const gone = 'That message is gone (moved or deleted) – search again.';
  for (const [tool, args] of Object.entries({ move: { folder: 'Archive' }, mark: { read: true }, delete: {} }))
    expect(await call(tool, { id: first, ...args })).toEqual({ text: gone, isError: true });
  expect((await call('search', { folder: 'archive' })).messages).toEqual([]);
  expect((await call('search', { folder: 'Bills' })).messages).toMatchObject([{ subject: 'First' }]);
  expect((await call('move', { ...second, folder: 'Bills' })).text).toContain('Moved to Bills.');
});

test('a search takes words in any order, and finds whoever got a letter, also by a copy', async () => {
  const { call, office } = await mailbox();
  await call('send', { to: 'bob@x.de', cc: 'cleo@x.de', bcc: 'dän@x.de', subject: 'Offer', text: 'Chairs from Köln' });
  expect(office.delivered.at(-1)?.raw.toString()).not.toMatch(/^bcc/im);
  for (const filter of [{ to: 'cleo@x.de' }, { to: 'dän@x.de' }, { query: 'Köln chairs' }, { query: '"from köln"' }])
    expect((await call('search', { folder: 'sent', ...filter })).text).toContain(
      'bob@x.de, cc cleo@x.de, bcc dän@x.de',
    );
  expect((await call('search', { folder: 'sent', query: '"Köln chairs"' })).messages).toEqual([]);
});

const long = 'Die Miete für Mai ist fällig. '.repeat(30).trim();

test.each<[string, string, string]>([
  ['umlauts', 'Grüße aus Köln – 📫', 'Schöne Grüße\n\nÄnna'],
  ['a long subject', long, 'Text'],
  ['a subject without blanks', 'x'.repeat(1000), 'Text'],
  ['a subject like encoded words', '=?utf-8?Q?a?= or not', 'Text'],
  ['dots alone on their lines', 'Dots', '.\n..\n.a\n\n.'],
  ['lines that end in blanks, and long ones', 'Lines', `a  \n\t\n${'ü'.repeat(3000)}\nFrom here =3D on\n`],
  ['what looks like headers', 'Hi\r\nBcc: eve@x.de\r\n\r\nOther text', 'a\r\n.\r\nRCPT TO:<eve@x.de>\r\n.\r\n'],
])('%s arrive as they were written', async (_, subject, text) => {
  const { call, office, address } = await mailbox('starttls');
  const people = [
    '"Müller, Jörg" <joerg@müller.de>',
    "Bob O'Neil <bob@x.de>, eve.with.a.long.name@a.long.domain.example",
  ];
  const sent = await call('send', { to: people, cc: 'Cleo (Sales) <cleo@x.de>', bcc: 'dan@x.de', subject, text });
  expect(sent.text).toMatch(/^Sent ".*" to Müller, Jörg <joerg@müller.de>, .*, bcc dan@x.de\.$/s);

  const { from, to, raw } = office.delivered.at(-1)!;
  const others = ['bob@x.de', 'eve.with.a.long.name@a.long.domain.example', 'cleo@x.de', 'dan@x.de'];
  expect([from, to]).toEqual([address, ['joerg@müller.de', ...others]]);
  const mail = await judge(raw);
  expect(mail.subject).toBe(subject.replace(/[\r\n]+/g, ' '));
  expect(mail.text.trimEnd()).toBe(text.replaceAll('\r\n', '\n').trimEnd());
  expect(mail.to.value.map(({ name }) => name)).toEqual(['Müller, Jörg', "Bob O'Neil", '']);
  expect(mail.cc?.value).toMatchObject([{ name: 'Cleo', address: 'cleo@x.de' }]);
  expect(mail.messageId).toBe(sent.messageId);
  expect([mail.headers.has('bcc'), mail.headers.has('auto-submitted')]).toEqual([false, false]);
  expect(
    raw
      .toString('latin1')
      .split('\r\n')
      .every((line) => /^[\t -~]{0,998}$/.test(line)),
  ).toBe(true);

  const copy = await call('search', { folder: 'sent', to: 'bob@x.de' });
  expect(copy.messages).toMatchObject([{ unread: false, subject: mail.subject }]);
});

test('files go along, and lie in the copy in Sent', async () => {
  const { call, office } = await mailbox();
  const file = (name: string, type: string, size: number) => ({ name, type, bytes: randomBytes(size) });
  const files = [
    file('offer (2).pdf', 'application/pdf', 3_000_000),
    file(`${'見積書'.repeat(20)}.csv`, 'text/csv', 1),
  ];
  const sent = await call('send', { to: 'bob@x.de', subject: 'Offer', text: 'Here.', files });
  expect(sent.text).toBe(`Sent "Offer" to bob@x.de with ${files[0]!.name}, ${files[1]!.name}.`);
  const { text, attachments } = await judge(office.delivered.at(-1)!.raw);
  expect(text.trim()).toBe('Here.');
  expect(attachments.map(({ filename, contentType }) => [filename, contentType])).toEqual(
    files.map(({ name, type }) => [name, type]),
  );
  expect(attachments.every(({ content }, at) => content.equals(files[at]!.bytes))).toBe(true);

  const [copy] = (await call('search', { folder: 'sent' })).messages;
  expect((await call('read', { id: copy?.id })).attachments).toMatchObject(
    files.map(({ name, type }) => ({ name, type })),
  );
});

test('a text with an HTML twin is read as both', async () => {
  const [text, html] = ['Grüße\n--=_ot_', '<p>Grüße &amp; <b>Dank</b></p>'];
  const people = { from: { address: 'a@x.de' }, to: [{ address: 'b@x.de' }] };
  const { raw } = buildMessage({ ...people, subject: 'x', text: letterText(text), html });
  expect(await judge(raw)).toMatchObject({ text, html, attachments: [] });
});

test('a thread holds together on both sides', async () => {
  const { call, receive, office, address } = await mailbox();
  const people = { from: '"Löwe, Eva" <eva@y.de>', to: address, cc: `Bob <bob@y.de>, ${address.toUpperCase()}` };
  await receive(
    await composed({ ...people, subject: 'Mietvertrag für Köln', text: 'Passt das?\n\nEva', references: '<0@y.de>' }),
  );
  const [question] = (await call('search', { from: 'eva', subject: 'köln', unread: true })).messages;
  expect(question).toMatchObject({ from: 'Löwe, Eva <eva@y.de>', snippet: 'Passt das? Eva' });

  await call('reply', { id: question?.id, text: 'Ja.', all: true, autoReplied: true });
  const { raw, to } = office.delivered.at(-1)!;
  const reply = await judge(raw);
  expect(to).toEqual(['eva@y.de', 'bob@y.de']);
  expect(reply.subject).toBe('Re: Mietvertrag für Köln');
  expect(reply.text).toMatch(/^Ja\.\n\nOn .*, Löwe, Eva wrote:\n> Passt das\?\n>\n> Eva\n>\n/);
  expect([reply.references].flat()).toEqual(['<0@y.de>', reply.inReplyTo]);
  expect(reply.headers.get('auto-submitted')).toBe('auto-replied');
  expect((await call('search', { unread: true })).text).toBe('No messages in INBOX match.');

  const draft = await call('draft', {
    to: 'eva@y.de',
    subject: 'Later',
    text: 'x',
    replyTo: question?.id,
    autoReplied: true,
  });
  expect(draft.text).toBe(`Draft saved in Drafts: "Later" to eva@y.de. id: ${draft.id}`);
  expect((await call('read', { id: draft.id })).text).toContain('From: ');
  expect(office.delivered.at(-1)?.raw).toBe(raw);
});

test('mail of other programs is read with its attachments', async () => {
  const { call, receive } = await mailbox();
  const attachments = [
    { filename: 'Übersicht 2026 – endgültig, mit allen Anlagen und Nachträgen.pdf', content: Buffer.alloc(70_000, 1) },
    { filename: 'notes.txt', content: 'Not the text' },
    { raw: 'Content-Type: message/rfc822\r\n\r\nSubject: inner\r\n\r\nInner' },
  ];
  await receive(
    await composed({
      from: 'noreply@y.de',
      to: 'a@x.de',
      subject: 'Plan',
      text: 'Hällo',
      html: '<b>No</b>',
      attachments,
    }),
  );
  await receive(
    await composed({ from: 'Eva <eva@y.de>', subject: 'Web', html: '<p>Zum <a href="https://y.de/a">Plan</a></p>' }),
  );
  const { messages } = await call('search');
  expect(messages.map(({ subject, automatic }) => [subject, automatic])).toEqual([
    ['Web', undefined],
    ['Plan', 'no-reply sender'],
  ]);
  expect((await call('read', { id: messages[0]?.id })).text).toMatch(
    /\nSubject: Web\n\nZum Plan \(https:\/\/y\.de\/a\)$/,
  );
  const plan = await call('read', { id: messages[1]?.id });
  expect(plan.text).toContain('Sent automatically (no-reply sender) – it needs no reply.\n\nHällo\n');
  expect(plan.attachments).toEqual([
    { name: attachments[0]?.filename, type: 'application/pdf', size: 70_000 },
    { name: 'notes.txt', type: 'text/plain', size: 12 },
    { name: 'message.eml', type: 'message/rfc822', size: expect.any(Number) },
  ]);
});

test.each([
  ['JIS', 'iso-2022-jp'],
  ['SJIS', 'shift_jis'],
])('a Japanese letter in %s reads as others read it', async (encoding, charset) => {
  const { call, receive } = await mailbox();
  const [subject, text] = ['請求書をお送りします、五月分', 'いつもお世話になっております。\n金額は四万円です。'];
  const words = (subject.match(/.{1,6}/g) ?? []).map(
    (word) => `=?${charset}?B?${japanese(word, encoding).toString('base64')}?=`,
  );
  const head = `From: a@y.de\r\nSubject: ${words.join('\r\n ')}\r\nContent-Type: text/plain; charset=${charset}\r\n\r\n`;
  const raw = Buffer.concat([Buffer.from(head), japanese(text, encoding)]);
  expect(await judge(raw)).toMatchObject({ subject, text });
  await receive(raw);
  const [mail] = (await call('search')).messages;
  expect(mail).toMatchObject({ subject, snippet: text.replace('\n', ' ') });
  expect((await call('read', { id: mail?.id })).text).toContain(`Subject: ${subject}\n\n${text}`);
});

test('what a phone writes behind its pictures is read, with all that is attached', async () => {
  const { call, receive } = await mailbox();
  const picture = { filename: 'Zähler.jpg', content: Buffer.alloc(3_000_000, 7) };
  const words = { raw: 'Content-Type: text/plain; charset=utf-8\r\n\r\nDer Zähler steht auf 4711.' };
  const invoice = { filename: 'Rechnung für Mai.pdf', content: Buffer.alloc(70_000, 1) };
  await receive(await composed({ from: 'eva@y.de', text: 'Hallo', attachments: [picture, words, invoice] }));
  const [{ id } = { id: '' }] = (await call('search')).messages;
  const read = await call('read', { id });
  expect(read.text).toMatch(/\n\nHallo\s+Der Zähler steht auf 4711\.\s+Attachments \(2\): Zähler\.jpg \(image/);
  expect(read.attachments).toMatchObject([{ name: 'Zähler.jpg' }, { name: 'Rechnung für Mai.pdf' }]);
  expect((await call('save_attachment', { id, number: 2 })).text).toContain('Rechnung für Mai.pdf');
});

test('an attachment comes out as it went in, however large its mail is', async () => {
  const { call, connector, receive } = await mailbox();
  const content = randomBytes(5_000_000);
  const attachments = [
    { filename: 'a.txt', content: 'A' },
    { filename: '../Übersicht: 100 %?.pdf', content },
    { filename: 'x.bin', content: '' },
  ];
  await receive(await composed({ from: 'eva@y.de', subject: 'Plan', text: 'x', attachments }));
  const [{ id } = { id: '' }] = (await call('search')).messages;
  const saved = await connector.callTool('save_attachment', { id, number: 2 });
  const file = saved.content.find((item) => item.type === 'resource')!.resource;
  expect(decodeURIComponent(new URL(file.uri).pathname)).toBe('/../Übersicht: 100 %?.pdf');
  expect([file.mimeType, content.equals(Buffer.from(file.blob ?? '', 'base64'))]).toEqual(['application/pdf', true]);
  const refusals = [3, 4].map(async (number) => (await call('save_attachment', { id, number })).text);
  expect(await Promise.all(refusals)).toEqual(['x.bin is empty.', 'There is no attachment 4: the message has 3.']);
});

test('a message is moved, marked and deleted by the id it has at the time', async () => {
  const { call, receive } = await mailbox('starttls');
  await receive(await composed({ from: 'eva@y.de', subject: 'Plan', text: 'x' }));
  const [{ id } = { id: '' }] = (await call('search')).messages;
  const name = 'Projekte/Müller & Söhne "A"';
  expect((await call('create_folder', { name })).text).toBe(`Created the folder ${name}.`);
  expect((await call('create_folder', { name: name.toUpperCase() })).text).toContain('exists already');
  const moved = await call('move', { id, folder: name });
  expect(moved.text).toBe(`Moved to ${name}. New id: ${moved.id}`);
  expect((await call('read', { id })).text).toBe('That message is gone (moved or deleted) – search again.');
  expect((await call('mark', { id: moved.id, read: true, flagged: true })).text).toBe('Marked read and flagged.');
  expect((await call('search', { folder: name, flagged: true, unread: false })).messages).toHaveLength(1);
  const trashed = await call('delete', { id: moved.id });
  expect(trashed.text).toBe(`Moved to Trash. id: ${trashed.id}`);
  expect((await call('delete', { id: trashed.id })).text).toBe('Deleted for good (it was in Trash).');
  expect((await call('search', { folder: 'trash' })).messages).toEqual([]);
  expect((await call('read', { id: id.replace(/\d+(?=\/\d+$)/, '1') })).text).toContain('out of date');
});

test('new mail is reported once, also when it came while nobody watched', async () => {
  const { connector, open, news, receive, target } = await mailbox();
  const mail = (subject: string) => composed({ from: 'Eva <eva@y.de>', subject, text: 'x' });
  // What is there when the watch begins is no news.
  await expect.poll(() => target.mark?.get()).toBeDefined();
  await receive(await mail('Eins'));
  await expect.poll(() => news.map(({ subject }) => subject)).toEqual(['Eins']);
  await connector.close();
  await receive(await mail('Zwei'));
  await receive(await mail('Gelesen'), '\\Seen');
  await open();
  await expect.poll(() => news.slice(1)).toMatchObject([{ count: 1, from: 'Eva <eva@y.de>', subject: 'Zwei' }]);
  await receive(await mail('Drei'));
  await expect.poll(() => news.slice(2)).toMatchObject([{ count: 1, subject: 'Drei' }]);
  expect(target.mark?.get()).toMatchObject({ next: 5 });
});

test('a folder that counts anew makes no old mail new, not even one from a backup', async () => {
  const { connector, open, news, receive, target, user } = await mailbox();
  const mail = (subject: string, date = new Date()) => composed({ from: 'eva@y.de', subject, text: 'x', date });
  await expect.poll(() => target.mark?.get()).toBeDefined();
  await receive(await mail('Old', new Date('2026-01-05')));
  await receive(await mail('Older', new Date('2025-06-05')));
  await expect.poll(() => news.length).toBeGreaterThan(0);
  await expect.poll(() => target.mark?.get()).toMatchObject({ next: 3 });
  await connector.close();
  news.length = 0;
  dovecot.restore(user);
  await receive(await mail('New', new Date(Date.now() + 10_000)));
  await open();
  await expect.poll(() => news).toMatchObject([{ count: 1, subject: 'New' }]);
});

test('a letter that was answered on the phone says so, and is known before a second reply', async () => {
  const { call, connector, receive, elsewhere, address } = await mailbox();
  for (const subject of ['Marked', 'Only in Sent', 'Open'])
    await receive(
      await composed({ from: 'eva@y.de', to: address, subject, text: 'x', messageId: `<${subject.length}@y.de>` }),
    );
  const answer = await composed({ from: address, to: 'eva@y.de', subject: 'Re', text: 'y', inReplyTo: '<12@y.de>' });
  await elsewhere(['SELECT INBOX'], ['UID STORE 1 +FLAGS (\\Answered)'], ['APPEND Sent', answer]);
  const { messages, text } = await call('search');
  expect(text.match(/^\d\..*/gm)?.map((line) => line.includes(' · answered'))).toEqual([false, false, true]);
  expect((await call('read', { id: messages[2]?.id })).text).toContain('\nAnswered already.\n');
  const known = messages.map(async ({ id }) => (await connector.callTool('reply_head', { id })).structuredContent);
  expect(await Promise.all(known)).toMatchObject([{ answered: false }, { answered: true }, { answered: true }]);
});

test('a letter that comes back is told of, and no report on a late one or on somebody else’s', async () => {
  const { call, news, receive, office } = await mailbox();
  const { messageId } = await call('send', { to: 'bob@x.de', subject: 'Offer für Bob', text: 'x' });
  const { raw } = office.delivered.at(-1)!;
  await receive(deliveryReport(raw, 'delayed'));
  await receive(
    deliveryReport(await composed({ from: 'spam@x.de', to: 'eve@x.de', subject: 'Buy', text: 'x' }), 'failed'),
  );
  await receive(deliveryReport(raw, 'failed'));
  await expect
    .poll(() => news)
    .toMatchObject([
      {
        count: 0,
        undelivered: [
          { letter: messageId, to: 'bob@x.de', subject: 'Offer für Bob', report: expect.stringMatching(/\/3$/) },
        ],
      },
    ]);
});

test('where the provider files a copy of what was sent, there is no second one', async () => {
  const { call, office, elsewhere } = await mailbox('implicit', {}, 3000);
  const sent = async () => (await call('search', { folder: 'sent' })).messages.length;
  const provided = async (count: number) => {
    await expect.poll(() => office.delivered.length).toBe(count);
    await elsewhere(['APPEND Sent', office.delivered.at(-1)!.raw]);
  };
  const before = office.delivered.length;
  await Promise.all([provided(before + 1), call('send', { to: 'bob@x.de', subject: 'One', text: 'x' })]);
  expect(await sent()).toBe(1);
});

test('refusals are told as what they are', async () => {
  const { call, office } = await mailbox();
  const letter = { subject: 'Hi', text: 'x' };
  const partly = await call('send', { ...letter, to: ['nobody@x.de', 'bob@x.de'] });
  expect(partly.notes).toEqual(['Not delivered to: nobody@x.de.']);
  const before = office.delivered.length;
  expect(await call('send', { ...letter, to: 'nobody@x.de' })).toEqual({
    text: 'Not sent: The mail server refused the recipient nobody@x.de (SMTP 550).',
    isError: true,
  });
  expect((await call('search', { folder: 'sent' })).messages).toHaveLength(1);
  expect(office.delivered).toHaveLength(before);

  const login = async () => ({ user: 'ann', password: 'falsch' });
  await expect(mailbox('implicit', { login })).rejects.toThrow(
    'The mail server refused the login (server: "AUTHENTICATIONFAILED Authentication failed.").',
  );
});
