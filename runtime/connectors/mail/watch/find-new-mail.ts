import { dropUndefined } from '../../../../common/columns.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { ImapConnection } from '../imap/imap-connection.ts';
import type { MailMark, NewestMail, NewMailInfo } from '../mail-target.ts';
import { type Envelope, type FoundLetter, findLetters, readLetters } from '../mailbox/found-letters.ts';
import { mailId } from '../mailbox/mail-id.ts';
import { searchDate } from '../mailbox/search-date.ts';
import { mailDateIso } from '../mime/display.ts';
import { decodeWords } from '../mime/encoded-words.ts';
import { displayAddress } from '../mime/mail-address.ts';
import { type HeaderMap, splitHeaders } from '../mime/split-headers.ts';
import { automaticHeaders, automaticReason, isDeliveryReport } from '../rules/automatic-reason.ts';

interface Growth {
  /** How many messages arrived, as far as is known. */
  grown: number;
  /** How many the inbox holds. */
  exists: number;
  /** The inbox's UIDVALIDITY. */
  validity?: number;
  mark?: MailMark;
  /** UIDs below the mark that are new all the same. */
  unreported: readonly number[];
  /** The mailbox's address. */
  own: string;
}

export interface NewMail {
  info: NewMailInfo;
  /** The ids of mail servers' reports on letters that were sent from here. */
  reports?: string[];
  /** The first UID that is not reported by this. */
  next?: number;
  newest?: NewestMail;
}

/** More than these count as new without a look. */
const window = 50;
/** Of an inbox that counts anew, so many are compared by their time. */
const maxCompared = 2000;
const maxSubject = 200;
const items = `FLAGS INTERNALDATE ENVELOPE BODY.PEEK[HEADER.FIELDS (${automaticHeaders})]`;

/** The mail since the last report; none when what arrived is gone again. */
export async function findNewMail(client: ImapConnection, growth: Growth): Promise<NewMail | undefined> {
  const { grown, exists, mark } = growth;
  if (!mark) {
    if (exists <= 0 || grown <= 0) return undefined;
    const count = Math.min(grown, window, exists);
    return lookAt(client, { first: exists - count + 1, last: exists }, grown, count, growth);
  }
  // A server answers "n:*" with its newest message, even when that is older.
  const later = (await findLetters(client, [`UID ${mark.next}:*`])).filter((uid) => uid >= mark.next);
  const uids = [...growth.unreported, ...later];
  const newest = uids.at(-1);
  if (newest === undefined) return undefined;
  const looked = uids.slice(-window);
  const found = await lookAt(client, looked, uids.length, looked.length, growth);
  return { ...found, next: Math.max(mark.next, newest + 1) };
}

/** The UIDs of those that arrived later: after a server began to count anew, nothing else tells what is new. */
export async function arrivedAfter(client: ImapConnection, { at, letters }: NewestMail): Promise<number[]> {
  // Searches know days only, and those of the server's own zone.
  const day = searchDate(new Date(Math.max(0, at - dayMs)).toISOString());
  const uids = (await findLetters(client, [`SINCE ${day}`])).slice(-maxCompared);
  const found = [...(await readLetters(client, uids, 'INTERNALDATE ENVELOPE')).values()];
  const later = found.filter((message) => {
    const arrival = arrivalOf(message);
    return arrival > at || (arrival === at && letters.length > 0 && !letters.includes(letterMark(message)));
  });
  // An inbox that was moved or restored may say that everything arrived just then. What was written, and when, stays.
  const isRestored = later.some((message) => writtenAt(message) < at - dayMs);
  return later.filter((message) => !isRestored || writtenAt(message) > at).map(({ uid }) => uid);
}

/** None when the server does not say when its mail arrived. */
export async function newestMail(client: ImapConnection, exists: number): Promise<NewestMail | undefined> {
  if (exists <= 0) return { at: 0, letters: [] };
  const first = Math.max(1, exists - window + 1);
  const found = await readLetters(client, { first, last: exists }, 'INTERNALDATE ENVELOPE');
  return newestOf([...found.values()]);
}

/** Mail that was moved into the inbox arrived earlier than what is known. */
export function newerOf(known: NewestMail | undefined, found: NewestMail | undefined): NewestMail | undefined {
  if (!known || !found) return known ?? found;
  if (known.at !== found.at) return known.at > found.at ? known : found;
  return { at: known.at, letters: [...new Set([...known.letters, ...found.letters])].slice(-window) };
}

/** Counts what a person may want to hear of: neither read already nor written by a machine. */
async function lookAt(
  client: ImapConnection,
  which: Parameters<typeof readLetters>[1],
  total: number,
  looked: number,
  { validity, own }: Growth,
): Promise<NewMail> {
  let found: FoundLetter[];
  try {
    found = [...(await readLetters(client, which, items)).values()].filter(({ hasEnvelope }) => hasEnvelope);
  } catch (error) {
    if (!client.isOpen) throw error;
    return { info: { count: Math.max(1, total) } };
  }
  const unread = found.filter((message) => !message.is('seen'));
  const news = unread.filter((message) => !automaticReason(headersOf(message), senderAddress(message), own));
  const reports = unread.filter((message) => isDeliveryReport(headersOf(message), senderAddress(message)));
  const newest = news.at(-1)?.envelope;
  const info: NewMailInfo = dropUndefined({
    count: total - looked + news.length,
    from: newest && senderOf(newest),
    subject: firstChars(decodeWords(newest?.subject ?? ''), maxSubject) || undefined,
    messageIds: validity ? idsOf(news, validity) : undefined,
  });
  return { info, newest: newestOf(found), reports: validity ? idsOf(reports, validity) : [] };
}

function newestOf(messages: FoundLetter[]): NewestMail | undefined {
  const at = Math.max(0, ...messages.map(arrivalOf));
  return at > 0 ? { at, letters: messages.filter((one) => arrivalOf(one) === at).map(letterMark) } : undefined;
}

/** Tells a letter from others, whatever the server counts. */
function letterMark({ envelope: { messageId, date, subject } }: FoundLetter): string {
  return sha256Hex(messageId ?? `${date} ${subject}`).slice(0, 16);
}

/** By its writer's clock; when it arrived, where it does not say. */
function writtenAt(message: FoundLetter): number {
  return Date.parse(mailDateIso(message.envelope.date) ?? '') || arrivalOf(message);
}

/** 0 when the server does not say. */
function arrivalOf({ arrival }: FoundLetter): number {
  return Date.parse(mailDateIso(arrival) ?? '') || 0;
}

function idsOf(messages: FoundLetter[], validity: number): string[] {
  return messages.map(({ uid }) => mailId('INBOX', validity, uid));
}

function headersOf({ headerFields }: FoundLetter): HeaderMap {
  return splitHeaders(headerFields).headers;
}

function senderAddress({ envelope }: FoundLetter): string | undefined {
  return envelope.from[0]?.address;
}

function senderOf({ from: [sender] }: Envelope): string | undefined {
  return sender && displayAddress({ name: sender.name && decodeWords(sender.name), address: sender.address });
}
