import { expect, test } from 'vitest';
import { baseDomain } from '../../../../common/web-hosts.ts';
import { outsideOf } from '../../../outside/outside.ts';
import { lookupMailServers } from './lookup-mail-servers.ts';

const server = (kind: 'incoming' | 'outgoing', more = '', socketType = 'SSL') =>
  `<${kind}Server type="${kind === 'incoming' ? 'imap' : 'smtp'}"><hostname>mail.%EMAILDOMAIN%</hostname><port>993</port>
   <socketType>${socketType}</socketType>${more}</${kind}Server>`;
const both = (more = '', socketType?: string) => server('incoming', more, socketType) + server('outgoing');
const found = (domain: string, more = {}) => {
  const mail = { host: `mail.${domain}`, port: 993, tls: 'implicit' };
  return { imap: mail, smtp: mail, ...more };
};

/** `documents` are what the web has; a value that is an address is a redirect. */
async function lookup(address: string, documents: Record<string, string> = {}, mx?: string) {
  const asked: string[] = [];
  const answer = await lookupMailServers(address, outsideOf({}, '/'), {
    fetch: async (input) => {
      const url = String(input);
      asked.push(url);
      const document = documents[url] ?? '';
      const [end, body] = document.startsWith('http') ? [document, both()] : [url, document];
      return Object.defineProperty(new Response(body, { status: body ? 200 : 404 }), 'url', { value: end });
    },
    resolveMx: async () => {
      if (!mx) throw new Error('ENODATA');
      return [
        { exchange: 'backup.net', priority: 20 },
        { exchange: mx, priority: 10 },
      ];
    },
  });
  return { answer, asked };
}

const listed = (domain: string) => `https://autoconfig.thunderbird.net/v1.1/${domain}`;
const own = 'https://autoconfig.firm.de/mail/config-v1.1.xml';
const wellKnown = 'https://firm.de/.well-known/autoconfig/mail/config-v1.1.xml';
const microsoft = { unsupported: expect.stringContaining('only through Microsoft sign-in') };
const nothing = {
  unsupported: 'No mail server settings were found for firm.de – enter the IMAP and SMTP servers yourself.',
};

test('a known provider needs no request', async () => {
  const { answer, asked } = await lookup(' Ann@GMX.de. ');
  expect([answer, asked]).toEqual([
    {
      imap: { host: 'imap.gmx.net', port: 993, tls: 'implicit' },
      smtp: { host: 'mail.gmx.net', port: 587, tls: 'starttls' },
    },
    [],
  ]);
  expect((await lookup('ann@hotmail.co.uk')).answer).toEqual(microsoft);
  expect((await lookup('a@pm.me')).answer).toMatchObject({ imap: { host: '127.0.0.1', tls: 'starttls' } });
});

test.each<[string, Record<string, string>, string | undefined, object]>([
  ['the public list', { [listed('firm.de')]: both() }, undefined, found('firm.de')],
  [
    'their own document',
    { [own]: both('<username>%EMAILLOCALPART%</username>') },
    undefined,
    found('firm.de', { user: 'ann' }),
  ],
  ['plain text, so the next', { [own]: both('', 'plain'), [wellKnown]: both() }, undefined, found('firm.de')],
  ['sign-ins without a password', { [own]: both('<authentication>OAuth2</authentication>') }, undefined, nothing],
  ['a redirect to plain HTTP', { [own]: 'http://firm.de/x' }, undefined, nothing],
  ['an endless document', { [own]: both() + ' '.repeat(300_000) }, undefined, nothing],
  ['open elements', { [own]: '<incomingServer type="imap">'.repeat(9000) }, undefined, nothing],
  ['Google', {}, 'ASPMX.L.google.com.', { imap: { host: 'imap.gmail.com' } }],
  [
    'Microsoft',
    { [own]: both('<authentication>OAuth2</authentication>') },
    'firm-de.mail.protection.outlook.com',
    microsoft,
  ],
  ['their host', { [listed('host.co.uk')]: both() }, 'mx1.mail.host.co.uk', found('host.co.uk')],
])('a company with %s', async (_, documents, mx, expected) => {
  expect((await lookup('ann@firm.de', documents, mx)).answer).toMatchObject(expected);
});

test('what is no address is not looked up', async () => {
  for (const address of ['ann', 'a b@firm.de', 'a@b@firm.de', 'a@localhost', 'a@firm.de/x?']) {
    const { answer, asked } = await lookup(address);
    expect([answer, asked]).toEqual([{ unsupported: 'That is not an email address.' }, []]);
  }
  expect(['mx.a.co.uk', 'mx.a.com', 'mx.a.b.de'].map(baseDomain)).toEqual(['a.co.uk', 'a.com', 'b.de']);
});
