import { decodeWords } from './encoded-words.ts';
import { type MailAddress, parseAddresses } from './mail-address.ts';
import { firstHeader, type HeaderMap, splitHeaders } from './split-headers.ts';
import { type FoundParts, type MailAttachment, type OpenAttachment, type TextPiece, walkPart } from './walk-parts.ts';

export interface ParsedMail {
  headers: HeaderMap;
  subject: string;
  from: MailAddress[];
  to: MailAddress[];
  cc: MailAddress[];
  replyTo: MailAddress[];
  /** As the header has it. */
  date?: string;
  /** Ids keep their angle brackets. */
  messageId?: string;
  inReplyTo?: string;
  references: string[];
  text: string;
  /** Some of `text` was made from HTML. */
  fromHtml: boolean;
  attachments: MailAttachment[];
  /** The file with an appointment, such as an invitation. */
  calendar?: Buffer;
  /** How many parts it has, without those that hold others. */
  leaves: number;
}

export function parseMessage(raw: Buffer): ParsedMail {
  const { headers, pieces, attachments, leaves } = contentOf(raw);
  const said = pieces.filter(({ text }) => text.trim());
  const people = (name: string) => parseAddresses(headers.get(name)?.join(', ') ?? '');
  const firstPeople = (name: string) => parseAddresses(firstHeader(headers, name) ?? '');
  const ids = (name: string) => angleIds(firstHeader(headers, name) ?? '');
  return {
    headers,
    subject: decodeWords(firstHeader(headers, 'subject') ?? ''),
    from: firstPeople('from'),
    to: people('to'),
    cc: people('cc'),
    replyTo: firstPeople('reply-to'),
    date: firstHeader(headers, 'date'),
    messageId: ids('message-id')[0],
    inReplyTo: ids('in-reply-to')[0],
    references: ids('references'),
    text: said
      .map(({ text }) => text)
      .join('\n\n')
      .replaceAll('\r\n', '\n'),
    fromHtml: said.some(({ fromHtml }) => fromHtml),
    attachments: attachments.map(({ name, type, size }) => ({ name, type, size })),
    calendar: attachments.find(({ type }) => type === 'text/calendar' || type === 'application/ics')?.bytes,
    leaves,
  };
}

/** In the order in which `parseMessage` lists them. */
export function openAttachments(raw: Buffer): OpenAttachment[] {
  return contentOf(raw).attachments;
}

function contentOf(raw: Buffer): FoundParts & { headers: HeaderMap; pieces: TextPiece[] } {
  const { headers, body } = splitHeaders(raw);
  const found: FoundParts = { attachments: [], parts: 0, leaves: 0 };
  const pieces = walkPart(headers, body, found);
  return { ...found, headers, pieces };
}

function angleIds(header: string): string[] {
  return header.match(/<[^\s<>]+>/g) ?? [];
}
