import { dropUndefined } from '../../../../common/columns.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { UntaggedResponse } from '../imap/classify-response.ts';
import type { ImapConnection } from '../imap/imap-connection.ts';
import { type Envelope, envelopeOf, type FetchAttributes, fetchAttributes, flagList } from '../imap/response-values.ts';
import type { MailMark, NewMailInfo } from '../mail-target.ts';
import { mailId } from '../mailbox/mail-id.ts';
import { decodeWords } from '../mime/encoded-words.ts';
import { displayAddress } from '../mime/mail-address.ts';
import { splitHeaders } from '../mime/split-headers.ts';
import { automaticHeaders, automaticReason } from '../rules/automatic-reason.ts';

interface Growth {
  /** How many messages arrived, as far as is known. */
  grown: number;
  /** How many the inbox holds. */
  exists: number;
  /** The inbox's UIDVALIDITY. */
  validity?: number;
  mark?: MailMark;
}

export interface NewMail {
  info: NewMailInfo;
  /** The first UID that is not reported by this. */
  next?: number;
}

/** More than these count as new without a look. */
const window = 50;
const maxSubject = 200;
const items = `UID FLAGS ENVELOPE BODY.PEEK[HEADER.FIELDS (${automaticHeaders})]`;

/** The mail since the last report; none when what arrived is gone again. */
export async function findNewMail(
  client: ImapConnection,
  { grown, exists, validity, mark }: Growth,
): Promise<NewMail | undefined> {
  if (!mark) {
    if (exists <= 0 || grown <= 0) return undefined;
    const count = Math.min(grown, window, exists);
    return { info: await lookAt(client, `FETCH ${exists - count + 1}:${exists}`, grown, count, validity) };
  }
  const { untagged } = await client.command([`UID SEARCH UID ${mark.next}:*`]);
  const uids = untagged
    .flatMap(({ type, values }) => (type === 'SEARCH' ? values.map(Number) : []))
    // A server answers "n:*" with its newest message, even when that is older.
    .filter((uid) => uid >= mark.next)
    .sort((a, b) => a - b);
  const newest = uids.at(-1);
  if (newest === undefined) return undefined;
  const looked = uids.slice(-window);
  const fetch = `UID FETCH ${looked.join(',')}`;
  return { info: await lookAt(client, fetch, uids.length, looked.length, validity), next: newest + 1 };
}

/** Counts what a person may want to hear of: neither read already nor written by a machine. */
async function lookAt(
  client: ImapConnection,
  fetch: string,
  total: number,
  looked: number,
  validity?: number,
): Promise<NewMailInfo> {
  let found: FetchAttributes[];
  try {
    found = messagesIn((await client.command([`${fetch} (${items})`])).untagged);
  } catch (error) {
    if (!client.isOpen) throw error;
    return { count: Math.max(1, total) };
  }
  const news = found.filter(isNews);
  const newest = envelopeOf(news.at(-1)?.get('ENVELOPE'));
  return dropUndefined({
    count: total - looked + news.length,
    from: senderOf(newest),
    subject: firstChars(decodeWords(newest.subject ?? ''), maxSubject) || undefined,
    messageIds: validity ? news.map((message) => mailId('INBOX', validity, String(message.get('UID')))) : undefined,
  });
}

/** In the order of the inbox. */
function messagesIn(untagged: UntaggedResponse[]): FetchAttributes[] {
  const messages = new Map<number, FetchAttributes>();
  for (const { type, num = 0, values } of untagged) {
    if (type !== 'FETCH') continue;
    // A flag that changes meanwhile is told in an answer of its own.
    messages.set(num, new Map([...(messages.get(num) ?? []), ...fetchAttributes(values)]));
  }
  return [...messages]
    .sort(([a], [b]) => a - b)
    .map(([, attributes]) => attributes)
    .filter((attributes) => attributes.has('ENVELOPE') && Number(attributes.get('UID')) > 0);
}

function isNews(message: FetchAttributes): boolean {
  const isRead = flagList(message.get('FLAGS')).some((flag) => flag.toLowerCase() === '\\seen');
  const [, fields] = [...message].find(([name]) => name.startsWith('BODY[HEADER')) ?? [];
  const { headers } = splitHeaders(fields instanceof Buffer ? fields : Buffer.from(String(fields ?? '')));
  return !isRead && !automaticReason(headers, envelopeOf(message.get('ENVELOPE')).from[0]?.address);
}

function senderOf({ from: [sender] }: Envelope): string | undefined {
  return sender && displayAddress({ name: sender.name && decodeWords(sender.name), address: sender.address });
}
