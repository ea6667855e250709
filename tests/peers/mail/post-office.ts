import { createRequire } from 'node:module';
import type { AddressInfo, Server } from 'node:net';
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import { testCertificate } from '../../../runtime/connectors/mail/wire/certificate.test-support.ts';
import { installed } from '../installed.ts';

interface Session {
  envelope: { mailFrom: { address: string }; rcptTo: { address: string }[] };
}

type Done = (error?: Error | null, answer?: unknown) => void;

interface Person {
  name: string;
  address: string;
}

/** What the outside parser makes of a message. */
export interface JudgedMail {
  headers: Map<string, unknown>;
  headerLines: { key: string; line: string }[];
  subject: string;
  text: string;
  from: { value: Person[] };
  to: { value: Person[] };
  cc?: { value: Person[] };
  date: Date;
  messageId: string;
  inReplyTo?: string;
  references?: string | string[];
  attachments: { filename?: string; contentType: string; content: Buffer }[];
}

interface Libraries {
  'smtp-server': { SMTPServer: new (options: object) => { server: Server; close(done: () => void): void } };
  mailparser: { simpleParser(raw: Buffer): Promise<JudgedMail> };
  'encoding-japanese': { convert(text: string, to: { to: string; type: 'array' }): number[] };
  nodemailer: {
    createTransport(options: object): { sendMail(mail: object): Promise<{ message: Buffer }> };
  };
}

const require = createRequire(installed('../package.json'));
const library = <Name extends keyof Libraries>(name: Name): Libraries[Name] => require(name);

export const judge = (raw: Buffer) => library('mailparser').simpleParser(raw);

/** A text as Japanese programs write it, in "JIS" or "SJIS". */
export function japanese(text: string, to: string): Buffer {
  return Buffer.from(library('encoding-japanese').convert(text, { to, type: 'array' }));
}

/** A mail as other programs write them. */
export async function composed(mail: object): Promise<Buffer> {
  const writer = library('nodemailer').createTransport({ streamTransport: true, buffer: true, newline: 'windows' });
  return (await writer.sendMail(mail)).message;
}

/** A mail server's word on a letter, as Postfix writes it. */
export function deliveryReport(letter: Buffer, action: string): Buffer {
  return Buffer.from(
    [
      'From: MAILER-DAEMON@x.de (Mail Delivery System)\r\nSubject: Undelivered Mail Returned to Sender',
      'Auto-Submitted: auto-replied\r\nMIME-Version: 1.0',
      'Content-Type: multipart/report; report-type=delivery-status;\r\n boundary="b"\r\n',
      '--b\r\nContent-Type: text/plain\r\n\r\nI am sorry.',
      '--b\r\nContent-Type: message/delivery-status\r\n',
      `Reporting-MTA: dns; x.de\r\n\r\nFinal-Recipient: rfc822; bob@x.de\r\nAction: ${action}\r\nStatus: 5.1.1`,
      `--b\r\nContent-Type: message/rfc822\r\n\r\n${letter.toString('latin1')}`,
      '--b--\r\n',
    ].join('\r\n'),
    'latin1',
  );
}

export interface PostOffice {
  smtp: MailServer;
  delivered: { from: string; to: string[]; raw: Buffer }[];
  close(): Promise<void>;
}

/** Takes every mail of whoever knows the password, except for people called "nobody". */
export async function openPostOffice(password: string, tls: MailServer['tls'] = 'implicit'): Promise<PostOffice> {
  const delivered: PostOffice['delivered'] = [];
  const office = new (library('smtp-server').SMTPServer)({
    secure: tls === 'implicit',
    ...testCertificate,
    authMethods: [tls === 'implicit' ? 'PLAIN' : 'LOGIN'],
    onAuth: (auth: { username: string; password: string }, _: Session, done: Done) =>
      done(auth.password === password ? null : new Error('Wrong password'), { user: auth.username }),
    onRcptTo: ({ address }: { address: string }, _: Session, done: Done) =>
      done(address.startsWith('nobody@') ? new Error('No such person') : null),
    onData: async (stream: Readable, { envelope }: Session, done: Done) => {
      const raw = await buffer(stream);
      delivered.push({ from: envelope.mailFrom.address, to: envelope.rcptTo.map(({ address }) => address), raw });
      done();
    },
  });
  const server = office.server.listen(0, '127.0.0.1');
  await new Promise((listening) => server.once('listening', listening));
  return {
    smtp: { host: '127.0.0.1', port: (server.address() as AddressInfo).port, tls },
    delivered,
    close: () => new Promise((closed) => office.close(closed)),
  };
}
