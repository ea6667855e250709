import { expect, test } from 'vitest';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { fakeSmtp, type SmtpAnswers } from './fake-smtp.test-support.ts';
import { dotStuffed, type SendRequest, sendMail } from './send-mail.ts';

async function conversation(
  answers: SmtpAnswers = {},
  request: Partial<SendRequest> = {},
  tls: MailServer['tls'] = 'implicit',
) {
  const { server, lines } = await fakeSmtp(answers, tls);
  const sending = sendMail({
    server,
    login: { user: 'me', password: 'pass word' },
    from: 'me@x.de',
    to: ['a@x.de', 'b@müller.de'],
    raw: Buffer.from('Subject: x\n\n.\n'),
    timeoutMs: 300,
    ...request,
  });
  return { result: await sending.catch((error: Error) => error), lines };
}

test('a message goes out once, to everybody the server takes', async () => {
  const { result, lines } = await conversation({ 'RCPT TO:<a': '550 no' });
  expect(result).toEqual({ accepted: ['b@müller.de'], rejected: ['a@x.de'] });
  expect(lines).toEqual([
    'EHLO [127.0.0.1]',
    `AUTH PLAIN ${Buffer.from('\0me\0pass word').toString('base64')}`,
    'MAIL FROM:<me@x.de>',
    'RCPT TO:<a@x.de>',
    'RCPT TO:<b@xn--mller-kva.de>',
    'DATA',
    'Subject: x',
    '',
    '..',
    '.',
    'QUIT',
  ]);
});

test('over STARTTLS nothing is said before the connection is encrypted', async () => {
  const EHLO = '250-STARTTLS\r\n250 AUTH=LOGIN';
  const { result, lines } = await conversation(
    { EHLO, STARTTLS: '220 go', AUTH: '334 x', bWU: '334 x', cGFzcyB3b3Jk: '235 in' },
    {},
    'starttls',
  );
  expect(result).toMatchObject({ rejected: [] });
  expect(lines.slice(0, 6)).toEqual([
    'EHLO [127.0.0.1]',
    'STARTTLS',
    'EHLO [127.0.0.1]',
    'AUTH LOGIN',
    'bWU=',
    'cGFzcyB3b3Jk',
  ]);
});

const host = '127.0.0.1';
const failed = 'McpTransportError';
test.each<[string, SmtpAnswers, { name: string; message: string; sent?: boolean }]>([
  [
    'a refused login',
    { AUTH: '535 no' },
    { name: 'ReconnectNeeded', message: 'The mail server refused the login – check the address and the app password.' },
  ],
  [
    'a login that fails for now',
    { AUTH: '454 no' },
    { name: 'SmtpError', message: 'The mail server could not take the message right now – try again later.' },
  ],
  [
    'refused recipients',
    { RCPT: '550 no' },
    { name: 'SmtpError', message: 'The mail server refused the recipient a@x.de, b@müller.de (SMTP 550).' },
  ],
  [
    'a recipient whose mailbox is full',
    { RCPT: '552 5.2.2 full' },
    { name: 'SmtpError', message: 'The mail server refused the recipient a@x.de, b@müller.de (SMTP 552).' },
  ],
  [
    'a refused message',
    { '.': '554 spam' },
    {
      name: 'SmtpError',
      message: 'The mail server refused the message (SMTP 554) – it may look like spam or break a rule of the server.',
    },
  ],
  ['a lost connection', { MAIL: 'close' }, { name: failed, message: `The connection to ${host} failed.`, sent: false }],
  [
    'a connection lost after the message',
    { '.': 'close' },
    { name: failed, message: `The connection to ${host} failed.`, sent: true },
  ],
  ['silence after the message', { '.': '' }, { name: failed, message: `${host} did not answer in time.`, sent: true }],
  [
    'nonsense after the message',
    { '.': 'ok' },
    { name: failed, message: `${host} did not answer like a mail server.`, sent: true },
  ],
  [
    'one reply too many',
    { DATA: '354 go on\r\n250 done' },
    { name: failed, message: `${host} did not answer like a mail server.`, sent: false },
  ],
])('%s', async (_, answers, error) => {
  const { result, lines } = await conversation(answers);
  expect(result).toMatchObject(error);
  expect(lines.filter((line) => line === 'DATA').length).toBeLessThanOrEqual(1);
});

test('a server without STARTTLS never gets the password', async () => {
  const { result, lines } = await conversation({}, {}, 'starttls');
  expect(result).toMatchObject({ message: `${host} does not offer an encrypted connection (STARTTLS).` });
  expect(lines).toHaveLength(1);
});

test.each([0, 1, 2, 3])('what forbids the mail at check %i keeps it from going out', async (check) => {
  let asked = 0;
  const stop = new Error('stopped');
  const assertCurrent = () => {
    if (asked++ === check) throw stop;
  };
  const { result, lines } = await conversation({}, { assertCurrent });
  expect([result, lines.includes('.')]).toEqual([stop, false]);
});

test.each([
  ['.a\nb\n..c', '..a\r\nb\r\n...c\r\n.\r\n'],
  ['a\r\n', 'a\r\n.\r\n'],
  ['a\r.\rRCPT TO:<b@x.de>\n.\n\xff', 'a\r\n..\r\nRCPT TO:<b@x.de>\r\n..\r\n\xff\r\n.\r\n'],
])('no line of %j ends the message', (text, data) => {
  expect(Buffer.concat([...dotStuffed(Buffer.from(text, 'latin1'))]).toString('latin1')).toBe(data);
});
