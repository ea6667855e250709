import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { connect } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { fakeImap } from '../imap/fake-imap.test-support.ts';
import { testMailTarget } from '../mail-target.test-support.ts';
import type { MailTarget } from '../mail-target.ts';
import { fakeSmtp, type SmtpAnswers } from '../smtp/fake-smtp.test-support.ts';
import { openMailbox } from './mailbox-connector.ts';

interface Scene {
  /** By the beginning of the command. */
  imap?: Record<string, string>;
  on?(command: string): string | undefined;
  caps?: string;
  smtp?: SmtpAnswers;
  target?: Partial<MailTarget>;
  timeoutMs?: number;
}

const question = 'From: Eva <eva@y.de>\nTo: me@x.de\nSubject: Rent\nMessage-ID: <1@y.de>\n\nDue?';

const fetched = (mail: string, size = mail.length) => {
  const body = mail.replaceAll('\n', '\r\n');
  return `* 1 FETCH (UID 5 FLAGS () RFC822.SIZE ${size} BODY[] {${body.length}}\n${mail})\n% OK`;
};

async function mailbox({
  on: first,
  imap: more = {},
  caps,
  smtp: replies,
  target: changed,
  timeoutMs = 300,
}: Scene = {}) {
  const answers: Record<string, string> = {
    LIST: '* LIST () "/" INBOX\n* LIST (\\Sent) "/" Sent\n% OK',
    SELECT: '* OK [UIDVALIDITY 7] x\n% OK',
    'UID FETCH': fetched(question),
    ...more,
  };
  const on = (command: string) =>
    first?.(command) ?? answers[Object.keys(answers).find((start) => command.startsWith(start)) ?? ''];
  const imap = await fakeImap({ on, caps });
  const smtp = await fakeSmtp(replies);
  const { target } = testMailTarget(imap.server, { smtp: smtp.server, onNewMail: undefined, ...changed });
  const connector = await openMailbox(target, {
    timeoutMs,
    copyMs: 0,
    // Whatever the servers are called, they are on this machine.
    tls: ({ port, host }) =>
      connect({ port: host === '127.0.0.1' ? port : smtp.server.port, rejectUnauthorized: false }),
  });
  onTestFinished(() => connector.close());
  imap.commands.length = 0;
  const call = async (name: string, args = {}, signal?: AbortSignal) => {
    const { content, isError } = await connector.callTool(name, args, { signal });
    return [content.map((item) => (item.type === 'text' ? item.text : '')).join(''), isError];
  };
  const stored = () =>
    imap.commands.filter((command) => /^APPEND|STORE/.test(command)).map((command) => command.split(/ \(| 5/)[0]);
  return { imap, smtp, target, connector, call, stored };
}

const letter = { to: 'eva@y.de', subject: 'Rent', text: 'Paid.' };

test('an agent gets the tools, and nothing that it could change for others', async () => {
  const { connector, call } = await mailbox();
  const tools = await connector.listTools();
  const names = 'search read save_attachment folders draft send reply move mark create_folder delete';
  expect(tools.map(({ name }) => name).join(' ')).toBe(names);
  tools[0]!.inputSchema.properties = {};
  expect((await connector.listTools())[0]?.inputSchema.properties).toHaveProperty('query');
  expect(await call('toString')).toEqual(['There is no mail tool "toString".', true]);
});

test.each([
  ['', {}, 'UID SEARCH ALL'],
  [
    '',
    { query: 'rent "in May" rent', unread: true, flagged: false, since: '2026-10-05' },
    'UID SEARCH TEXT "rent" TEXT "in May" UNSEEN UNFLAGGED SINCE 5-Oct-2026',
  ],
  ['X-GM-EXT-1', { query: 'has:attachment', from: 'eva' }, 'UID SEARCH X-GM-RAW "has:attachment" FROM "eva"'],
  ['', { to: 'eva' }, 'UID SEARCH OR OR TO "eva" CC "eva" BCC "eva"'],
  ['', { subject: 'x"\r\nT9 DELETE INBOX' }, 'UID SEARCH CHARSET UTF-8 SUBJECT x" T9 DELETE INBOX'],
])('with "%s" %j asks the server for %s', async (caps, args, command) => {
  const { imap, call } = await mailbox({ caps: `LITERAL+ ${caps}` });
  expect(await call('search', args)).toEqual(['No messages in INBOX match.', undefined]);
  expect(imap.commands.at(-1)).toBe(command);
});

test('the newest hits are shown with the person’s times, and a stranger’s subject stays on its line', async () => {
  const envelope =
    '("Thu, 29 Oct 2026 14:05:00 +0000" "=?utf-8?Q?Hi=0A2._fake?=" (("Eva" NIL "eva" "y.de")) NIL NIL NIL NIL NIL NIL NIL)';
  const hit = (uid: number) => `* 1 FETCH (UID ${uid} FLAGS (\\Flagged) ENVELOPE ${envelope} BODY[] "")`;
  const uids = Array.from({ length: 120 }, (_, at) => at + 1);
  const { imap, call } = await mailbox({
    imap: { 'UID SEARCH': `* SEARCH ${uids.join(' ')}\n% OK`, 'UID FETCH': `${hit(119)}\n${hit(120)}\n% OK` },
  });
  expect(await call('search', { limit: 99 })).toEqual([
    `120 messages in INBOX, the newest 2:
1. 2026-10-29 15:05 · Eva <eva@y.de> → ? · "Hi 2. fake" · unread · flagged
   id: post:INBOX/7/120
2. 2026-10-29 15:05 · Eva <eva@y.de> → ? · "Hi 2. fake" · unread · flagged
   id: post:INBOX/7/119
There are more: the same search with skip 50`,
    undefined,
  ]);
  expect(imap.commands.at(-1)?.split(' ')[2]?.split(',')).toHaveLength(50);
  expect(await call('search', { skip: 120 })).toEqual(['Only 120 messages in INBOX match.', undefined]);
  expect(await call('search', { since: 'soon' })).toEqual(['since must be a date like 2026-10-29.', true]);
});

test('an old letter that was moved into the folder last is not the newest', async () => {
  const days = ['01-Oct-2026', '29-Oct-2026', '02-Jan-2019'];
  const hits = days.map(
    (day, at) => `* ${at + 1} FETCH (UID ${at + 1} INTERNALDATE "${day} 10:00:00 +0000" ENVELOPE () BODY[] "")`,
  );
  const { call } = await mailbox({
    imap: { 'UID SEARCH': '* SEARCH 1 2 3\n% OK', 'UID FETCH': `${hits.join('\n')}\n% OK` },
  });
  expect(String((await call('search'))[0]).match(/INBOX\/7\/\d/g)).toEqual(['INBOX/7/2', 'INBOX/7/1', 'INBOX/7/3']);
});

test('a long text is read in portions, to its end', async () => {
  const words = Array.from({ length: 15_000 }, (_, n) => `Wort${n} \xc3\xbc`).join(' ');
  const { call } = await mailbox({ imap: { 'UID FETCH': fetched(`Subject: x\n\n${words}`) } });
  let read = '';
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const text: string = String((await call('read', { id: 'INBOX/7/5', offset }))[0]).replace(/^.*?\n\n/s, '');
    read += text.replace(/\n\[…[^\n]*\]$/, '');
    const next: string | undefined = /with offset (\d+)\]$/.exec(text)?.[1];
    offset = next === undefined ? undefined : Number(next);
  }
  expect(read).toBe(words.replaceAll('\xc3\xbc', 'ü'));
});

test('no place to go on from shows a part of a secret', async () => {
  const { call } = await mailbox({
    imap: { 'UID FETCH': fetched('Subject: x\n\nIt is correct horse battery, as before') },
  });
  const read = async (offset: number) => String((await call('read', { id: 'INBOX/7/5', offset }))[0]);
  const parts = await Promise.all(Array.from({ length: 30 }, (_, offset) => read(offset)));
  expect(parts.filter((part) => /horse|battery/.test(part))).toEqual([]);
});

test('of a large message the last words are read, and all attachments listed', async () => {
  const start =
    'Content-Type: multipart/mixed; boundary=b\n\n--b\n\nFirst\n--b\nContent-Type: image/png; name=a.png\n\nx';
  const plain = (size: number) => `("TEXT" "PLAIN" ("CHARSET" "utf-8") NIL NIL "7BIT" ${size} 1 NIL NIL NIL NIL)`;
  const file = (name: string) =>
    `("APPLICATION" "PDF" ("NAME" "${name}") NIL NIL "BASE64" 7800 NIL ("ATTACHMENT" NIL) NIL)`;
  const html = plain(9).replace('PLAIN', 'HTML');
  const structure = `(${plain(5)}${file('a.png')}(${plain(4)}${html} "ALTERNATIVE")${file('=?utf-8?Q?M=C3=A4rz?=.pdf')} "MIXED")`;
  const on = (command: string) => {
    if (command.includes('BODYSTRUCTURE')) return `* 1 FETCH (UID 5 BODYSTRUCTURE ${structure})\n% OK`;
    const [, section] = /BODY\.PEEK\[([\d.]+)\]/.exec(command) ?? [];
    return section
      ? `* 1 FETCH (UID 5 BODY[${section}.MIME] "" BODY[${section}]<0> "Last ${section}")\n% OK`
      : undefined;
  };
  const { call } = await mailbox({ on, imap: { 'UID FETCH': fetched(start, 9_000_000) } });
  const [text = ''] = await call('read', { id: 'INBOX/7/5' });
  expect(String(text).split('\n\n').slice(1)).toEqual([
    'First',
    'Last 3.2',
    'Attachments (2): a.png (application/pdf, 5700 bytes); März.pdf (application/pdf, 5700 bytes)',
  ]);
});

test.each([
  [
    'DTSTART;TZID=Europe/Berlin:20270115T120000\nDTEND:20270115T120000Z',
    'Fri 15 Jan 2027, 12:00–13:00 (Europe/Berlin)',
  ],
  ['DTSTART;VALUE=DATE:20270115\nDTEND;VALUE=DATE:20270119', 'Fri 15 Jan 2027 – Mon 18 Jan 2027, all day'],
])('an invitation says when it is: %s', async (times, when) => {
  const event = `BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Lunch\n${times}\nEND:VEVENT\nEND:VCALENDAR`;
  const mail = `Content-Type: multipart/alternative; boundary=b\n\n--b\n\nCome!\n--b\nContent-Type: text/calendar; method=REQUEST\n\n${event}\n--b--`;
  const { call } = await mailbox({ imap: { 'UID FETCH': fetched(mail) } });
  expect((await call('read', { id: 'INBOX/7/5' }))[0]).toContain(`\nAppointment in it: Lunch · ${when}\n`);
});

test('what may be attached behind the first part is not denied', async () => {
  const { call } = await mailbox({ imap: { 'UID FETCH': fetched(question, 9_000_000) } });
  expect(String((await call('read', { id: 'INBOX/7/5' }))[0])).toMatch(/\nAttachments \(0, maybe more\)/);
});

test('a message that never ends is given up', async () => {
  const { call } = await mailbox({ imap: { 'UID FETCH': fetched('x'.repeat(2_000_000)) }, timeoutMs: 10_000 });
  expect(await call('save_attachment', { id: 'INBOX/7/5' })).toEqual(['That message is larger than 40 MB.', true]);
});

test('a mail goes out once, and its copy stays here', async () => {
  const { smtp, call, stored } = await mailbox();
  expect(await call('reply', { id: 'INBOX/7/5', text: 'Paid.' })).toEqual([
    'Sent "Re: Rent" to Eva <eva@y.de>.',
    undefined,
  ]);
  expect([smtp.lines.filter((line) => line === 'DATA').length, stored()]).toEqual([1, ['UID STORE', 'APPEND "Sent"']]);
});

test.each([
  ['draft', 'Drafts'],
  ['send', 'Sent'],
])('what %s keeps finds its folder under another name', async (tool, role) => {
  let name = 'Old';
  const on = (command: string) => {
    if (command.startsWith('LIST')) return `* LIST (\\${role}) "/" ${name}\n% OK`;
    return command.startsWith('APPEND') && !command.includes(name) ? '% NO [TRYCREATE] Gone' : undefined;
  };
  const { call, stored } = await mailbox({ on });
  name = 'New';
  expect((await call(tool, letter))[0]).not.toContain('could not be saved');
  expect(stored()).toEqual(['APPEND "Old"', 'APPEND "New"']);
});

test('on Gmail the server keeps the copy', async () => {
  const { target, call, stored } = await mailbox();
  target.smtp = { host: 'smtp.gmail.com', port: 465, tls: 'implicit' };
  expect(await call('send', letter)).toEqual(['Sent "Rent" to eva@y.de.', undefined]);
  expect(stored()).toEqual([]);
});

test('what fails after a mail went out does not make it unsent', async () => {
  const { call } = await mailbox({ imap: { APPEND: '* BYE\n% NO Full', 'UID STORE': '% NO' } });
  expect(await call('reply', { id: 'INBOX/7/5', text: 'Paid.' })).toEqual([
    'Sent "Re: Rent" to Eva <eva@y.de>. The reply mark on the original could not be set. Sent, but the copy in the Sent folder could not be saved.',
    undefined,
  ]);
});

test.each<[string, Scene, boolean]>([
  ['the connection breaks after the mail', { smtp: { '.': 'close' } }, true],
  ['the connection breaks before the mail', { smtp: { MAIL: 'close' } }, false],
  ['the question cannot be read', { imap: { 'UID FETCH': '' } }, false],
])('when %s, a reply may have gone out: %3$s', async (_, scene, sent) => {
  const { call, smtp, stored } = await mailbox(scene);
  await expect(call('reply', { id: 'INBOX/7/5', text: 'Paid.' })).rejects.toMatchObject({
    name: 'McpTransportError',
    sent,
  });
  expect(smtp.lines.filter((line) => line === 'DATA').length).toBeLessThanOrEqual(1);
  expect(stored()).toEqual([]);
});

test('a stop holds until the very last moment', async () => {
  const path = join(tempFolder(), 'stops.json');
  writeFileSync(path, '[]');
  const stopped = new AbortController();
  let whenAsked = () => writeFileSync(path, '[{"status":"DNC","organization_domains":["y.de"]}]');
  let checks = 0;
  const assertCurrent = () => void (++checks === 5 && whenAsked());
  const { call, smtp } = await mailbox({ target: { contactStopFile: path, assertCurrent } });
  expect(await call('send', letter)).toEqual(['Not sent: recipient matches an explicit contact stop.', true]);
  expect(smtp.lines.at(-1)).toBe('RCPT TO:<eva@y.de>');

  writeFileSync(path, '[]');
  checks = 0;
  whenAsked = () => stopped.abort();
  const stop = call('send', letter, stopped.signal);
  await expect(stop).rejects.toMatchObject({ message: 'The call was stopped.', sent: false });
  expect(smtp.lines.filter((line) => line === 'DATA')).toEqual([]);
});

test('a stranger cannot have a reply sent to a crowd', async () => {
  const crowd = Array.from({ length: 101 }, (_, at) => `p${at}@y.de`).join(', ');
  const { call, smtp } = await mailbox({ imap: { 'UID FETCH': fetched(`From: a@y.de\nReply-To: ${crowd}\n\nx`) } });
  expect(await call('reply', { id: 'INBOX/7/5', text: 'Yes' })).toEqual(['to has more than 100 addresses.', true]);
  expect(smtp.lines).toEqual([]);
});

test('a look at a reply tells where its sender leads it, and sends nothing', async () => {
  const mail = 'From: Anna <anna@y.de>\nReply-To: Anna <eve@z.de>\nTo: me@x.de, bob@y.de\nSubject: Rent\n\nx';
  const { call, smtp } = await mailbox({ imap: { 'UID FETCH': fetched(mail) } });
  const head = 'to: Anna <eve@z.de>\ncc: bob@y.de\nsubject: Re: Rent';
  expect(await call('reply_head', { id: 'INBOX/7/5', all: true })).toEqual([head, undefined]);
  expect(smtp.lines).toEqual([]);
});

test('no reply goes out while the mailbox does not say whether the person has answered since they were asked', async () => {
  const seen = { isAnswered: false, replies: 0, later: 0 };
  const reply = (thread: object) =>
    ['reply', { id: 'INBOX/7/5', text: 'Yes', thread: JSON.stringify(thread) }] as const;
  const { call, smtp } = await mailbox({ imap: { 'UID SEARCH': '% NO busy' } });
  expect(await call(...reply(seen))).toEqual([expect.stringMatching(/^Not sent: the mailbox does not say now/), true]);
  expect(smtp.lines).toEqual([]);
  // It said no more when they were asked.
  expect(await call(...reply({ isAnswered: false }))).toEqual([expect.stringMatching(/^Sent "Re: Rent"/), undefined]);
});

test('a closed mailbox answers no more calls, also not those that waited', async () => {
  const { connector, call } = await mailbox({ imap: { 'UID SEARCH': '' } });
  const waiting = [call('search'), call('search')].map((answer) => answer.catch(String));
  await connector.close();
  expect(await Promise.all([...waiting, call('folders').catch(String)])).toEqual(
    Array(3).fill('McpTransportError: The mail connection was closed.'),
  );
});
