import { clamp } from '../../../../common/clamp.ts';
import { eachField } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { asLines, joined } from '../../../../common/text/wording.ts';
import { dateAndTime } from '../../../../common/time/format-time.ts';
import { type CommandPart, imapString } from '../imap/imap-strings.ts';
import type { FoundLetter } from '../mailbox/found-letters.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { searchDate } from '../mailbox/search-date.ts';
import { mailDateIso, snippetOf } from '../mime/display.ts';
import { parseMessage } from '../mime/parse-message.ts';
import { automaticReason } from '../rules/automatic-reason.ts';
import { textParam } from '../rules/mail-params.ts';
import { peopleText, subjectText } from './header-text.ts';
import { missingInSent } from './letters-not-in-sent.ts';
import { type MailTool, mailResult } from './mail-tool-context.ts';

interface MessageSummary {
  id: string;
  date?: string;
  from: string;
  to: string;
  cc?: string;
  /** Only our own copies tell. */
  bcc?: string;
  subject: string;
  snippet: string;
  unread: boolean;
  flagged: boolean;
  answered?: true;
  size?: number;
  /** Why it counts as written by a machine. */
  automatic?: string;
}

/** The first bytes hold the headers and enough of the text for a preview. */
const listingItems = 'FLAGS ENVELOPE INTERNALDATE RFC822.SIZE BODY.PEEK[]<0.8192>';
const longerStart = 'BODY.PEEK[]<0.65536>';
const [defaultLimit, maxLimit] = [20, 50];
/** Of those that came last. One command names them all. */
const sortedLetters = 500;

export const searchMail: MailTool = async ({ mailbox, target }, args) => {
  const criteria = criteriaOf(args, (await mailbox.imap()).has('X-GM-EXT-1'));
  const { folder, uidValidity, uids } = await mailbox.search(textParam(args, 'folder') ?? 'INBOX', criteria);
  const skip = Number.isInteger(args.skip) ? Math.max(0, Number(args.skip)) : 0;
  const end = skip + limitOf(args.limit);
  const newest = (await newestFirst(mailbox, uids)).slice(skip, end);
  const found = await mailbox.fetch(newest, listingItems);
  // Behind a long style sheet the words begin late.
  const wordless = newest.filter((uid) => isCutBeforeWords(found.get(uid)));
  for (const [uid, more] of await mailbox.fetch(wordless, longerStart)) {
    found.set(uid, found.get(uid)?.with(more) ?? more);
  }
  const messages = newest.flatMap((uid) => {
    const letter = found.get(uid);
    return letter ? summaryOf(letter, mailbox.idOf(folder.name, uidValidity, uid), target.address) : [];
  });

  const shown = skip > 0 ? `, ${skip + 1} to ${skip + newest.length}` : `, the newest ${messages.length}`;
  const head = `${countOf(uids.length, 'message')} in ${folder.name}${uids.length > messages.length ? shown : ''}:`;
  const rest = uids.length > end && `There are more: the same search with skip ${end}`;
  const text =
    messages.length > 0
      ? asLines([head, ...messages.map((message, index) => hitText(message, index, target.zone())), rest])
      : uids.length > 0
        ? `Only ${countOf(uids.length, 'message')} in ${folder.name} match.`
        : `No messages in ${folder.name} match.`;
  const missing = folder.use === 'sent' ? await missingInSent(mailbox, target) : [];
  const alsoSent = missing.length > 0 ? { alsoSent: missing } : {};
  const record = { folder: folder.name, total: uids.length, messages, ...alsoSent };
  return mailResult([text, ...missing.map((letter) => `Not in this folder: ${letter}`)].join('\n'), record);
};

/** A server lists them as they came into the folder, so an old letter that was moved there would be the newest. */
async function newestFirst(mailbox: ImapMailbox, uids: readonly number[]): Promise<number[]> {
  const last = uids.slice(-sortedLetters);
  const found = last.length > 1 ? await mailbox.fetch(last, 'INTERNALDATE') : new Map<number, FoundLetter>();
  const timeOf = new Map(
    last.map((uid) => [uid, Date.parse(mailDateIso(undefined, found.get(uid)?.arrival) ?? '') || 0]),
  );
  return uids.toReversed().sort((a, b) => (timeOf.get(b) ?? 0) - (timeOf.get(a) ?? 0));
}

function criteriaOf(args: JsonObject, isGmail: boolean): CommandPart[] {
  const word = (name: string, key: string, max: number): CommandPart[] => {
    const text = textParam(args, key, { max });
    return text ? [name, imapString(text)] : [];
  };
  const words = (key: string): CommandPart[] =>
    phrasesIn(textParam(args, key, { max: 500 })).flatMap((phrase) => ['TEXT', imapString(phrase)]);
  const recipient = (key: string): CommandPart[] => {
    const [, text] = word('TO', key, 300);
    return text === undefined ? [] : ['OR OR TO', text, 'CC', text, 'BCC', text];
  };
  const flag = (key: string, yes: string, no: string) => (typeof args[key] === 'boolean' ? [args[key] ? yes : no] : []);
  const day = (name: string, key: string) => {
    const text = textParam(args, key, { max: 40 });
    if (!text) return [];
    const date = searchDate(text);
    if (!date) throw new MailError(`${key} must be a date like 2026-10-29.`);
    return [`${name} ${date}`];
  };
  return [
    ...(isGmail ? word('X-GM-RAW', 'query', 500) : words('query')),
    ...word('FROM', 'from', 300),
    ...recipient('to'),
    ...word('SUBJECT', 'subject', 300),
    ...flag('unread', 'UNSEEN', 'SEEN'),
    ...flag('flagged', 'FLAGGED', 'UNFLAGGED'),
    ...day('SINCE', 'since'),
    ...day('BEFORE', 'before'),
  ];
}

/** A server would look for several words in just that order. What stands in quotes is meant so. */
function phrasesIn(text = ''): string[] {
  const found = [...text.matchAll(/"([^"]+)"|[^\s"]+/g)].map(([word, quoted = word]) => quoted.trim());
  return [...new Set(found)].filter(Boolean);
}

function limitOf(value: unknown): number {
  return Number.isInteger(value) ? clamp(Number(value), 1, maxLimit) : defaultLimit;
}

function isCutBeforeWords(letter: FoundLetter | undefined): boolean {
  if (!letter) return false;
  const start = letter.bytes();
  return letter.size > start.length && !parseMessage(start).text.trim();
}

function summaryOf(letter: FoundLetter, id: string, own: string): MessageSummary {
  const { envelope } = letter;
  const { headers, text } = parseMessage(letter.bytes());
  return eachField({
    id,
    date: mailDateIso(envelope.date, letter.arrival),
    from: peopleText(envelope.from),
    to: peopleText(envelope.to),
    cc: peopleText(envelope.cc) || undefined,
    bcc: peopleText(envelope.bcc) || undefined,
    subject: subjectText(envelope.subject),
    snippet: snippetOf(text),
    unread: !letter.is('seen'),
    flagged: letter.is('flagged'),
    answered: letter.is('answered') || undefined,
    size: letter.size || undefined,
    automatic: automaticReason(headers, envelope.from[0]?.address, own),
  });
}

function hitText(message: MessageSummary, index: number, zone: string): string {
  const { id, date, from, to, cc, bcc, subject, snippet, unread, flagged, answered, automatic } = message;
  const marks = [
    unread && 'unread',
    flagged && 'flagged',
    answered && 'answered',
    automatic && `automatic (${automatic})`,
  ].filter(Boolean);
  const at = date === undefined ? undefined : Date.parse(date);
  const when = at === undefined ? '?' : dateAndTime(at, zone);
  const people = joined(', ', [to || '?', cc && `cc ${cc}`, bcc && `bcc ${bcc}`]);
  const first = [`${when} · ${from || '?'} → ${people} · "${subject}"`, ...marks].join(' · ');
  return [`${index + 1}. ${first}`, `   id: ${id}`, ...(snippet ? [`   ${snippet}`] : [])].join('\n');
}
