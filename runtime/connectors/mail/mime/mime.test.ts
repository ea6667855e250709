import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { atOnce } from '../../../../machine/in-turns.ts';
import { buildMessage } from './build-message.ts';
import { failedLetter } from './delivery-report.ts';
import { mailDateIso, snippetOf } from './display.ts';
import { encodeHeaderText } from './encoded-words.ts';
import { filePart } from './file-part.ts';
import { foldHeader } from './fold-header.ts';
import { brokenMails, hostileMails } from './hostile-mails.test-support.ts';
import { htmlToText } from './html-to-text.ts';
import { letterText, quoteReply } from './letter-text.ts';
import { formatAddress, formatAddressList, isMailAddress, parseAddresses, writtenAddresses } from './mail-address.ts';
import { openAttachments, parseMessage } from './parse-message.ts';
import { replyRecipients, replySubject, replyThreading } from './replies.ts';

const parsed = (text: string) => parseMessage(Buffer.from(text, 'latin1'));
const partsOf = (type: string, ...parts: string[]) =>
  `Content-Type: ${type}; boundary=b\n\nbefore\n${parts.map((part) => `--b\n${part}\n`).join('')}--b--\nafter`;

test.each([
  ['=?UTF-8?Q?Gr=C3=BC?= =?UTF-8?Q?=C3=9Fe?=', 'Grüße'],
  ['=?utf-8?B?w?= =?UTF-8?b?w7w=?=', 'ü'],
  ['=?utf-8?B?4oI=?=\r\n =?utf-8*de?B?rA==?= x  y', '€ x  y'],
  ['=?iso-8859-1?Q?=80_=FC?= and =?nope?Q?=FC?=', '€ ü and ü'],
  ['Gr\xc3\xbc\xc3\x9fe', 'Grüße'],
  ['Gr\xfc\xdfe', 'Grüße'],
  ['=?utf-8?Q?a=0D=0ABcc:_b@c.de?=', 'a Bcc: b@c.de'],
  ['=?ISO-2022-JP?B?GyRCOkQbKEI=?= =?ISO-2022-JP?B?GyRCNUEbKEI=?=', '債義'],
  ['\x1b$B@A5a=q\x1b(B 5', '請求書 5'],
  ['=?cp932?B?kL+LgY+R?=', '請求書'],
])('the subject %j', (header, subject) => {
  expect(parsed(`Subject: ${header}\r\n\r\n`).subject).toBe(subject);
});

test.each<[string, string, object]>([
  [
    'plain before HTML',
    partsOf('multipart/alternative', '\nPlain', 'Content-Type: text/html\n\n<b>x</b>'),
    { text: 'Plain' },
  ],
  [
    'HTML behind an empty text',
    partsOf('multipart/alternative', '\n \n', 'Content-Type: text/html\n\n<b>x</b>'),
    { text: 'x', fromHtml: true },
  ],
  [
    'HTML behind a text that says next to nothing',
    partsOf(
      'multipart/alternative',
      '\nSee the web: https://x.de/abc',
      'Content-Type: text/html\n\nYour invoice: 40 euros',
    ),
    { text: 'Your invoice: 40 euros' },
  ],
  [
    'all that is no alternative',
    partsOf('multipart/mixed', 'Content-Type: text/html\n\n<b>A</b>', '\nfoot', 'Content-Type: text/html\n\nB'),
    { text: 'A\n\nfoot\n\nB' },
  ],
  ['HTML alone', 'Content-Type: text/html\n\n<p>A<p>B', { text: 'A\nB', fromHtml: true }],
  ['two texts', partsOf('multipart/mixed', '\nA', 'Content-Type: text/plain; name=x.txt\n\nB'), { text: 'A\n\nB' }],
  ['an attached text', partsOf('multipart/mixed', 'Content-Disposition: attachment\n\nA'), { text: '' }],
  ['a charset', 'Content-Type: text/plain; charset="us-ascii"\n\n\x80', { text: '€' }],
  ['soft breaks', 'Content-Transfer-Encoding: Quoted-Printable\n\na = \n=3db=zz  \nc=20\n', { text: 'a =b=zz\nc \n' }],
  ['an inner boundary that begins like the outer', partsOf('multipart/mixed', '\n--bc\nA'), { text: '--bc\nA' }],
  ['no body', 'Subject: x', { subject: 'x', text: '' }],
])('reads %s', (_, raw, mail) => {
  for (const ends of [raw, raw.replaceAll('\n', '\r\n')]) expect(parsed(ends)).toMatchObject(mail);
});

test.each([
  [`application/pdf; filename=x; name*=UTF-8''%E2%82%AC%20rates.pdf`, '€ rates.pdf', 'application/pdf'],
  ['Image/PNG; name*1="er.png"; name*0="long"', 'longer.png', 'image/png'],
  ['application/x; name="a;\\"b"', 'a;"b', 'application/x'],
  ['message/rfc822', 'message.eml', 'message/rfc822'],
])('the attachment %s', (header, name, type) => {
  const part = `Content-Type: ${header}\nContent-Transfer-Encoding: base64\n\nQUJD\nREU=`;
  expect(parsed(partsOf('multipart/mixed', part)).attachments).toEqual([{ name, type, size: 5 }]);
});

test('parts are read down to the twelfth level', () => {
  const nest = (depth: number, inner: string): string =>
    depth === 0
      ? inner
      : `Content-Type: multipart/mixed; boundary=b${depth}x\n\n--b${depth}x\n${nest(depth - 1, inner)}`;
  expect([parsed(nest(12, '\nA')).text, parsed(nest(13, '\nA')).text]).toEqual(['A', '']);
});

test.each([
  ['Eve <eve@x.de>\nBen <ben@y.de>', ['eve@x.de', 'ben@y.de']],
  ['Eve <eve@x.de> Ben <ben@y.de>;', ['eve@x.de', 'ben@y.de']],
  ['eve@x.de\r\nben@y.de, ann@z.de', ['eve@x.de', 'ben@y.de', 'ann@z.de']],
  ['eve@x.de ben@y.de', ['eve@x.de', 'ben@y.de']],
  ['"Berg > Tal, Eve"\n <eve@x.de> (at home)', ['eve@x.de']],
])('%j names everybody in it', (text, people) => {
  expect(writtenAddresses(text).map(({ address }) => address)).toEqual(people);
});

test('addresses', () => {
  const list = parseAddresses('"Doe, \\"J\\"" <j@x.de>, Team: a@b.de (Jane); =?utf-8?Q?=C3=9C?= <u@x.de> , nobody:;');
  expect(list).toEqual([
    { name: 'Doe, "J"', address: 'j@x.de' },
    { name: 'Jane', address: 'a@b.de' },
    { name: 'Ü', address: 'u@x.de' },
  ]);
  expect(formatAddressList(list)).toBe('Doe, "J" <j@x.de>, Jane <a@b.de>, Ü <u@x.de>');
  const written = ['Müller, Anna', 'Anna Smith', 'Smith, "A"', '=?x?Q?y?='].map((name) =>
    formatAddress({ name, address: 'a@x.de' }),
  );
  expect(written.slice(0, 3)).toEqual([
    '=?UTF-8?B?TcO8bGxlciwgQW5uYQ==?= <a@x.de>',
    'Anna Smith <a@x.de>',
    '"Smith, \\"A\\"" <a@x.de>',
  ]);
  expect(parseAddresses(written.join(',')).map(({ name }) => name)).toEqual([
    'Müller, Anna',
    'Anna Smith',
    'Smith, "A"',
    '=?x?Q?y?=',
  ]);
  expect(formatAddress({ name: 'A\r\nBcc: b@x.de', address: 'a@müller.de>\r\nX: y' })).toBe(
    '"A Bcc: b@x.de" <a@xn--mller-kva.dexy>',
  );
});

test('only what could be an address is one', () => {
  const bad = [
    'a',
    'a@b',
    'a@b.',
    'a@.de',
    'a b@x.de',
    'a@b@x.de',
    'a,b@x.de',
    'a@x.de\r\nBcc: b',
    'a<b@x.de',
    `${'a'.repeat(250)}@x.de`,
  ];
  expect(bad.filter(isMailAddress)).toEqual([]);
  expect(['a+b@x.co.uk', 'ü@müller.de'].every(isMailAddress)).toBe(true);
});

test('HTML as text', () => {
  const html = `<head><title>No</title></head><!-- <b> --><div>Hi&nbsp;&auml;&#8364;&Auml;&foo;</div><style>p{}</style>
    <a href='https://x.de/a?b=1&amp;c'><b>Docs</b></a> <a href=http://x.de>x.de</a> <a href="mailto:a@b.de">Mail</a>
    <ul><li>1<li>2</ul><table><tr><td>A</td><td>B</td></tr></table>1 < 2<br><br><br><br>end`;
  expect(htmlToText(html)).toBe(
    'Hi ä€Ä&foo;\n\nDocs (https://x.de/a?b=1&c) http://x.de Mail\n\n- 1\n- 2\n\nA B\n\n1 < 2\n\nend',
  );
});

test.each([
  ['<title>x</title><style>p { color: red }', ''],
  ['<!--[if !mso]><!--><p>A</p><!--<![endif]--><!--> B', 'A\nB'],
  ['A<!-- cut', 'A'],
])('what nobody sees of %j is left out', (html, text) => expect(htmlToText(html)).toBe(text));

test('a message is built line by line', () => {
  const { raw, messageId } = buildMessage({
    from: { address: 'me@x.de' },
    to: [{ address: 'a@x.de' }],
    subject: 'Hi\r\nBcc: b@x.de',
    text: letterText(`ü \n.\n${'x'.repeat(100)}`),
    date: new Date(Date.UTC(2026, 9, 5, 8)),
    inReplyTo: '<1@x>\r\nBcc: c@x.de',
    references: ['<1@x>'],
    autoReplied: true,
  });
  expect(messageId).toMatch(/^<[a-z\d]+\.[a-f\d]{18}@x\.de>$/);
  expect(raw.toString().split('\r\n')).toEqual([
    'From: me@x.de',
    'To: a@x.de',
    'Subject: Hi Bcc: b@x.de',
    'Date: Mon, 05 Oct 2026 08:00:00 +0000',
    `Message-ID: ${messageId}`,
    'In-Reply-To: <1@x> Bcc: c@x.de',
    'References: <1@x>',
    'Auto-Submitted: auto-replied',
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=UTF-8',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    '=C3=BC=20',
    '.',
    `${'x'.repeat(75)}=`,
    'x'.repeat(25),
    '',
  ]);
});

test.each(['word '.repeat(60), `a${' '.repeat(300)}b`, 'x'.repeat(1000), 'ü'.repeat(500)])(
  'a header folds without harm: %.9s…',
  (text) => {
    const lines = foldHeader('Subject', encodeHeaderText(text)).split('\r\n');
    expect(Math.max(...lines.map((line) => line.length))).toBeLessThan(998);
    expect(lines.every((line) => line.trim())).toBe(true);
    expect(parsed(`${lines.join('\r\n')}\r\n\r\n`).subject.replace(/ +/g, ' ')).toBe(text.trim().replace(/ +/g, ' '));
  },
);

const ann = { name: 'Ann', address: 'ann@x.de' };
const me = { address: 'Me@x.de' };
const bob = { address: 'bob@x.de' };
const mail = { from: [ann], to: [me, bob], cc: [ann, { address: 'ANN@x.de' }], replyTo: [] };

test.each<[string, Partial<typeof mail>, boolean, string[][]]>([
  ['the sender', {}, false, [['ann@x.de'], []]],
  ['everyone once', {}, true, [['ann@x.de'], ['bob@x.de']]],
  ['the reply address', { replyTo: [bob] as never }, true, [['bob@x.de'], ['ann@x.de']]],
  ['the recipients of own mail', { from: [me] as never }, false, [['bob@x.de'], []]],
  ['the sender who names me for the reply', { replyTo: [me] as never }, false, [['ann@x.de'], []]],
  ['nobody, when the sender cannot be read', { from: [] }, false, [[], []]],
  ['nobody, when the sender is no address', { from: [{ address: 'ann bob@x.de' }] as never }, false, [[], []]],
])('a reply goes to %s', (_, changed, all, expected) => {
  const { to, cc } = replyRecipients({ ...mail, ...changed }, 'me@X.de', all);
  expect([to, cc].map((list) => list.map(({ address }) => address))).toEqual(expected);
});

test('a reply keeps subject, thread and text', () => {
  expect(['AW: Termin', 'Termin', 'Re[2]: x'].map(replySubject)).toEqual(['AW: Termin', 'Re: Termin', 'Re: Re[2]: x']);
  const references = Array.from({ length: 25 }, (_, at) => `<${at}@x>`);
  const thread = replyThreading({ messageId: '<me@x>', references: [...references, `<${'x'.repeat(2000)}@x>`] });
  expect([thread.inReplyTo, thread.references.length, thread.references.slice(-2)]).toEqual([
    '<me@x>',
    20,
    ['<24@x>', '<me@x>'],
  ]);
  expect(replyThreading({ messageId: `<${'x'.repeat(2000)}>`, references: [] })).toEqual({ references: [] });
  expect(quoteReply(letterText('Yes \n'), { date: 'Monday', from: [ann], text: 'Due?\n\n> No' })).toBe(
    'Yes\n\nOn Monday, Ann wrote:\n> Due?\n>\n> > No\n',
  );
});

test('dates and previews', () => {
  expect(mailDateIso(undefined, 'never', 'Thu, 29 Oct 2026 09:00:00 +0100 (CET)')).toBe('2026-10-29T08:00:00.000Z');
  expect(mailDateIso(' 5-Oct-2026 08:00:00 +0000')).toBe('2026-10-05T08:00:00.000Z');
  expect(snippetOf('Yes,\n> no\nall  good', 9)).toBe('Yes, all…');
});

test('files arrive as they were, whatever they are called', () => {
  const files = [
    { name: 'a b (2).pdf', type: 'application/pdf', bytes: randomBytes(200_000) },
    { name: `${'検索 "x"; '.repeat(20)}.txt`, type: 'text/plain', bytes: Buffer.from('.\r\n') },
    { name: 'x\r\nBcc: b@x.de', type: 'message/rfc822\r\nBcc: b@x.de', bytes: Buffer.from('To: a') },
  ];
  const people = { from: { address: 'me@x.de' }, to: [{ address: 'a@x.de' }] };
  const fileParts = files.map((file) => atOnce(filePart(file)));
  const { raw } = buildMessage({ ...people, subject: 'Hi', text: letterText('Here'), fileParts });
  expect(
    raw
      .toString()
      .split('\r\n')
      .every((line) => line.length <= 78),
  ).toBe(true);
  expect(raw.toString()).not.toMatch(/^Bcc:/m);
  expect(parseMessage(raw).text.trim()).toBe('Here');
  const arrived = openAttachments(raw);
  expect(arrived.map(({ name }) => name)).toEqual([files[0]!.name, files[1]!.name, 'x Bcc: b@x.de']);
  expect(arrived.map(({ type }) => type)).toEqual(['application/pdf', 'text/plain', 'application/octet-stream']);
  expect(arrived.every(({ bytes }, at) => bytes.equals(files[at]!.bytes))).toBe(true);
});

// No figures here: a reader that takes quadratic time on one of them is never done.
test.each(Object.keys(hostileMails))('a mail of %s is read', (name) => {
  const mail = parseMessage(Buffer.from(hostileMails[name]!));
  expect(mail.attachments.length).toBeLessThanOrEqual(1000);
  quoteReply(letterText(snippetOf(mail.text)), mail);
  expect(failedLetter(Buffer.from(hostileMails[name]!))).toBeUndefined();
});

test('thousands of broken mails are read, and can be answered', () => {
  for (const raw of brokenMails(5000)) {
    const mail = parseMessage(raw);
    const { to, cc } = replyRecipients(mail, 'me@x.de', true);
    const answer = buildMessage({
      from: { address: 'me@x.de' },
      to,
      cc,
      subject: replySubject(mail.subject),
      text: quoteReply(letterText('Yes'), mail),
      ...replyThreading(mail),
    });
    const lines = answer.raw.toString().split('\r\n');
    const names = lines.slice(0, lines.indexOf('')).flatMap((line) => /^\S+(?=:)/.exec(line)?.[0] ?? []);
    const wellKnown =
      'From To Cc Subject Date Message-ID In-Reply-To References MIME-Version Content-Type Content-Transfer-Encoding';
    expect(
      names.filter((header) => !wellKnown.split(' ').includes(header)),
      raw.toString(),
    ).toEqual([]);
    expect(new Set(names).size).toBe(names.length);
  }
});
