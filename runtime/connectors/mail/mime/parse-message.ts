import { decodeWords } from './encoded-words.ts';
import { htmlToText } from './html-to-text.ts';
import { type MailAddress, parseAddresses } from './mail-address.ts';
import { firstHeader, type HeaderMap, splitHeaders } from './split-headers.ts';
import { type MailAttachment, type MailContent, type OpenAttachment, walkPart } from './walk-parts.ts';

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
  /** There was no plain text, so `text` was made from the HTML. */
  fromHtml: boolean;
  attachments: MailAttachment[];
}

export function parseMessage(raw: Buffer): ParsedMail {
  const { headers, content } = contentOf(raw);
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
    text: (content.plain ?? htmlToText(content.html ?? '')).replaceAll('\r\n', '\n'),
    fromHtml: content.plain === undefined && content.html !== undefined,
    attachments: content.attachments.map(({ name, type, size }) => ({ name, type, size })),
  };
}

/** In the order in which `parseMessage` lists them. */
export function openAttachments(raw: Buffer): OpenAttachment[] {
  return contentOf(raw).content.attachments;
}

function contentOf(raw: Buffer): { headers: HeaderMap; content: MailContent } {
  const { headers, body } = splitHeaders(raw);
  const content: MailContent = { attachments: [], parts: 0 };
  walkPart(headers, body, content);
  return { headers, content };
}

function angleIds(header: string): string[] {
  return header.match(/<[^\s<>]+>/g) ?? [];
}
