import { mebibyte } from '../../../../common/sizes.ts';

/** As much of a message as is ever read. */
const size = 2 * mebibyte;

const filled = (text: string, length = size) => text.repeat(Math.ceil(length / text.length)).slice(0, length);
const html = (text: string) => `Content-Type: text/html\n\n${filled(text)}`;
const header = (name: string, text: string) => `${name}: ${filled(text)}\n\nbody`;
const multipart = (text: string) => `Content-Type: multipart/mixed; boundary=-\n\n${filled(text)}`;
const nested = Array.from(
  { length: 14 },
  (_, depth) => `Content-Type: multipart/mixed; boundary=${depth}\n\n--${depth}\n`,
);

/** Each is as large as it gets, and made to cost a careless reader as much as it can. */
export const hostileMails: Record<string, string> = {
  'nothing but blanks': filled(' '),
  'nothing but line ends': filled('\n'),
  'headers without end': filled('a:\n'),
  'one folded header': `Subject: ${filled('x\n ')}`,
  'encoded words': header('Subject', '=?utf-8?Q?=C3?= =?utf-8?Q?=BC?= '),
  'words in unknown charsets': `Subject: ${Array.from({ length: 100_000 }, (_, at) => `=?x${at}?Q?a?=`).join(' ')}\n\n`,
  'unfinished words': header('Subject', '=?a?Q?'),
  'many addresses': header('To', 'a@b.de,'),
  'open quotes': header('To', '"a\\" <'),
  'open comments': header('From', '(<"'),
  'parameters without end': header('Content-Type', 'a*1*=%41;'),
  'a boundary of dashes': `Content-Type: multipart/mixed; boundary=${filled('-', 100_000)}\n\n${filled('--\n-')}`,
  'parts without end': multipart('---\n\n'),
  'parts in parts': `${nested.join('')}${filled('--14\n')}`,
  'lines like boundaries, twelve levels deep': `${nested.join('')}${filled('\n--1')}`,
  'long runs of blanks in quoted-printable': `Content-Transfer-Encoding: quoted-printable\n\n${filled(`${' '.repeat(1000)}=`)}`,
  'open tags': html('<a href="http://x" '),
  'open elements': html('<style><svg><title>'),
  'open comments in HTML': html('<!--'),
  'links without end': html('<a href=http://x>y'),
  'blanks in HTML': html(' &nbsp;\t<br>'),
  entities: html('&#x41;&auml;&unknown;&'),
  'lines to quote': `From: a@b.de\n\n${filled('>\n')}`,
};

/** Real-looking mails with some of their bytes changed, cut, doubled or swapped; the same ones for the same seed. */
export function* brokenMails(count: number, seed = 1): Generator<Buffer> {
  let state = seed;
  const random = (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  const marks = [
    '\0',
    '\r',
    '\n',
    '\n\n',
    '"',
    '<',
    '>',
    '(',
    '=?',
    '?=',
    '=',
    '--b',
    '--b--',
    ';',
    ':',
    '*0*=',
    '\xff',
    '&#',
    '%',
  ];
  for (let made = 0; made < count; made++) {
    let mail = wholeMail;
    for (let change = 1 + random(12); change > 0; change--) {
      const [at, length] = [random(mail.length), random(40)];
      const put = [marks[random(marks.length)] ?? '', mail.slice(random(mail.length)).slice(0, length), ''][random(3)];
      mail = mail.slice(0, at) + put + mail.slice(at + (random(2) ? length : 0));
    }
    yield Buffer.from(mail, 'latin1');
  }
}

const wholeMail = `Return-Path: <ann@x.de>
From: =?utf-8?B?TcO8bGxlciwgQW5uYQ==?= <ann@x.de>
To: "Doe, John" <john@y.de>, Team: a@y.de (Jane);
Cc: b@y.de
Subject: =?iso-8859-1?Q?Gr=FC=DFe?= =?utf-8?Q?_und_mehr?=
Date: Thu, 29 Oct 2026 08:00:00 +0100 (CET)
Message-ID: <1@x.de>
References: <a@x.de>
 <b@x.de>
MIME-Version: 1.0
Content-Type: multipart/mixed; boundary="b"

preamble
--b
Content-Type: multipart/alternative; boundary=c

--c
Content-Type: text/plain; charset=iso-8859-1
Content-Transfer-Encoding: quoted-printable

Die Miete ist f=FCr Mai =
f=E4llig.
--c
Content-Type: text/html; charset=utf-8
Content-Transfer-Encoding: base64

PHA+RGllIDxhIGhyZWY9Imh0dHBzOi8veC5kZSI+TWlldGU8L2E+PC9wPg==
--c--
--b
Content-Type: application/pdf; name*0*=utf-8''%E2%82%AC; name*1=" rates.pdf"
Content-Disposition: attachment
Content-Transfer-Encoding: base64

JVBERi0xLjQK
--b--
`;
