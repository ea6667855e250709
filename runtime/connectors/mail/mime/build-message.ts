import { randomBytes } from 'node:crypto';
import { encodeHeaderText } from './encoded-words.ts';
import { foldHeader } from './fold-header.ts';
import type { LetterText } from './letter-text.ts';
import { formatAddress, type MailAddress } from './mail-address.ts';
import { encodeQuotedPrintable } from './quoted-printable.ts';

interface MessageToBuild {
  from: MailAddress;
  to: readonly MailAddress[];
  cc?: readonly MailAddress[];
  subject: string;
  text: LetterText;
  html?: string;
  date?: Date;
  messageId?: string;
  inReplyTo?: string;
  references?: readonly string[];
  /** Sent by a machine in answer to a mail. */
  autoReplied?: boolean;
  /** Each as `filePart` gives it. */
  fileParts?: readonly Buffer[];
}

/** Blind copies have no header: they exist only as recipients. */
export function buildMessage(message: MessageToBuild): { raw: Buffer; messageId: string } {
  const { from, to, cc = [], subject, text, html, date = new Date(), inReplyTo, references = [] } = message;
  const { fileParts = [] } = message;
  const messageId = message.messageId ?? newMessageId(from.address, date);
  const people = (list: readonly MailAddress[]) => list.map(formatAddress).join(', ');
  const headers = [
    `From: ${formatAddress(from)}`,
    foldHeader('To', people(to)),
    cc.length > 0 && foldHeader('Cc', people(cc)),
    foldHeader('Subject', encodeHeaderText(subject)),
    // Only the name of its zone is out of date in this form.
    `Date: ${date.toUTCString().replace('GMT', '+0000')}`,
    `Message-ID: ${oneId(messageId)}`,
    inReplyTo && `In-Reply-To: ${oneId(inReplyTo)}`,
    references.length > 0 && foldHeader('References', references.map(oneId).join(' ')),
    message.autoReplied && 'Auto-Submitted: auto-replied',
    'MIME-Version: 1.0',
  ].filter(Boolean);
  const body = html === undefined ? textPart('plain', text) : alternatives(text, html);
  const raw = fileParts.length > 0 ? withFiles(headers, body, fileParts) : Buffer.from([...headers, body].join('\r\n'));
  return { raw, messageId };
}

function textPart(type: 'plain' | 'html', text: string): string {
  return [
    `Content-Type: text/${type}; charset=UTF-8`,
    'Content-Transfer-Encoding: quoted-printable',
    '',
    encodeQuotedPrintable(text),
    '',
  ].join('\r\n');
}

function withFiles(headers: unknown[], body: string, fileParts: readonly Buffer[]): Buffer {
  const boundary = newBoundary();
  const start = [...headers, `Content-Type: multipart/mixed; boundary="${boundary}"`, '', `--${boundary}`, body];
  const next = Buffer.from(`--${boundary}\r\n`);
  return Buffer.concat([
    Buffer.from(start.join('\r\n')),
    ...fileParts.flatMap((part) => [next, part]),
    Buffer.from(`--${boundary}--\r\n`),
  ]);
}

function alternatives(text: string, html: string): string {
  const boundary = newBoundary();
  return [
    `Content-Type: multipart/alternative; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    `${textPart('plain', text)}--${boundary}`,
    `${textPart('html', html)}--${boundary}--`,
    '',
  ].join('\r\n');
}

/** Neither encoding of a part can give such a line. */
function newBoundary(): string {
  return `=_ot_${randomBytes(12).toString('hex')}`;
}

export function newMessageId(address: string, date = new Date()): string {
  const domain = /@([A-Za-z0-9.-]+)$/.exec(address)?.[1] ?? 'mail.invalid';
  return `<${date.getTime().toString(36)}.${randomBytes(9).toString('hex')}@${domain}>`;
}

/** On any PC of the person. */
export function isMadeHere(messageId: string): boolean {
  return /^<[a-z\d]{8}\.[a-f\d]{18}@/.test(messageId);
}

function oneId(id: string): string {
  return id.replace(/[\r\n]+/g, ' ').trim();
}
