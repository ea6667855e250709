import type { ImapValue } from './parse-list.ts';

interface EnvelopeAddress {
  /** As the server sent it: its encoded words are not read yet. */
  name?: string;
  address: string;
}

export interface Envelope {
  date?: string;
  subject?: string;
  from: EnvelopeAddress[];
  sender: EnvelopeAddress[];
  replyTo: EnvelopeAddress[];
  to: EnvelopeAddress[];
  cc: EnvelopeAddress[];
  bcc: EnvelopeAddress[];
  inReplyTo?: string;
  messageId?: string;
}

export type FetchAttributes = Map<string, ImapValue>;

export function imapText(value: ImapValue | undefined): string | undefined {
  if (value instanceof Buffer) return value.toString();
  return typeof value === 'string' ? value : undefined;
}

export function imapBytes(value: ImapValue | undefined): Buffer {
  return value instanceof Buffer ? value : Buffer.from(imapText(value) ?? '');
}

export function flagList(value: ImapValue | undefined): string[] {
  return listOf(value).flatMap((flag) => imapText(flag) || []);
}

/** By name in capitals: what "BODY.PEEK[]<0.8192>" asked for stands under "BODY[]". */
export function fetchAttributes([pairs]: readonly ImapValue[]): FetchAttributes {
  const list = listOf(pairs);
  const attributes: FetchAttributes = new Map();
  for (let at = 0; at + 1 < list.length; at += 2) {
    const name = (imapText(list[at]) ?? '').toUpperCase();
    attributes.set(name.replace(/<\d+(\.\d+)?>$/, '').replace(/^BODY\.PEEK/, 'BODY'), list[at + 1] ?? null);
  }
  return attributes;
}

export function envelopeOf(value: ImapValue | undefined): Envelope {
  const [date, subject, from, sender, replyTo, to, cc, bcc, inReplyTo, messageId] = listOf(value);
  return {
    date: imapText(date),
    subject: imapText(subject),
    from: addresses(from),
    sender: addresses(sender),
    replyTo: addresses(replyTo),
    to: addresses(to),
    cc: addresses(cc),
    bcc: addresses(bcc),
    inReplyTo: imapText(inReplyTo),
    messageId: imapText(messageId),
  };
}

function addresses(value: ImapValue | undefined): EnvelopeAddress[] {
  return listOf(value).flatMap((entry) => {
    const [name, , mailbox, host] = listOf(entry).map(imapText);
    return mailbox && host ? { ...(name && { name }), address: `${mailbox}@${host}` } : [];
  });
}

export function listOf(value: ImapValue | undefined): ImapValue[] {
  return Array.isArray(value) ? value : [];
}
