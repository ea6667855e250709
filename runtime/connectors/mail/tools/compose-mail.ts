import { setTimeout as sleep } from 'node:timers/promises';
import { mailServiceOfHost } from '../../../../common/connectors/mail-services.ts';
import { asObject, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { inTurns } from '../../../../machine/in-turns.ts';
import { givenText } from '../../../tools/given-text.ts';
import type { McpToolResult } from '../../mcp/app-connection.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import { imapString } from '../imap/imap-strings.ts';
import type { LetterNotInSent } from '../mail-target.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';
import type { FolderRole } from '../mailbox/mail-folders.ts';
import { buildMessage } from '../mime/build-message.ts';
import { filePart, type MailFile } from '../mime/file-part.ts';
import { foldHeader } from '../mime/fold-header.ts';
import { type LetterText, letterText, quoteReply } from '../mime/letter-text.ts';
import { formatAddress, type MailAddress } from '../mime/mail-address.ts';
import { replyRecipients, replySubject, replyThreading } from '../mime/replies.ts';
import { checkContactStops } from '../rules/contact-stops.ts';
import { addressParam, refuseTooMany, requiredText, textParam } from '../rules/mail-params.ts';
import { type SendResult, SmtpError, sendMail } from '../smtp/send-mail.ts';
import { maxSubject, peopleText } from './header-text.ts';
import { forgetNotInSent, noteNotInSent, refuseSecondTry } from './letters-not-in-sent.ts';
import { type LoadedMessage, loadMessage } from './load-message.ts';
import { folderForRole, type MailTool, type MailToolContext, mailResult } from './mail-tool-context.ts';

const maxText = 500_000;
const draftsFolder = { role: 'drafts', name: 'Drafts', flags: ['\\Draft', '\\Seen'] } as const;
const lookEveryMs = secondMs;
const sentFolder = { role: 'sent', name: 'Sent', flags: ['\\Seen'] } as const;

export const saveDraft: MailTool = async (context, args) => {
  const letter = await writeLetter(context, args);
  const message = await build(context, letter);
  const id = await keepMessage(context.mailbox, message, draftsFolder);
  const text = `Draft saved in Drafts: "${letter.subject}" to ${peopleText(letter.to)}${filesText(letter)}.${id ? ` id: ${id}` : ''}`;
  return mailResult(text, { ...letterRecord(letter), messageId: message.messageId, id, saved: true });
};

export const sendLetter: MailTool = async (context, args) => {
  const letter = await writeLetter(context, args, addressParam(args, 'bcc'));
  const answered = textParam(args, 'replyTo');
  if (answered) await refuseMovedOn(context, args, await loadMessage(context, answered));
  return deliverMail(context, letter, await build(context, letter, args), { again: args.again === true });
};

export const replyToMail: MailTool = async (context, args) => {
  const text = letterText(requiredText(args, 'text', maxText));
  const { id, mail, isAnswered, ...head } = await replyHead(context, args);
  await refuseMovedOn(context, args, { mail, isAnswered });
  const letter = { ...head, bcc: [], text, quotes: mail, files: filesOf(args), ...replyThreading(mail) };
  return deliverMail(context, letter, await build(context, letter, args), { answered: id, again: args.again === true });
};

/** Whom a reply would reach: its arguments name only the mail that it answers, whose sender may lead it anywhere. */
export const tellReplyHead: MailTool = async (context, args) => {
  const { to, cc, subject, mail, isAnswered } = await replyHead(context, args);
  const head = { to: peopleText(to), ...(cc.length > 0 && { cc: peopleText(cc) }), subject };
  const thread = await threadOf(context, { mail, isAnswered });
  return mailResult(givenText(head), {
    ...head,
    writesTo: [...to, ...cc],
    answered: isAnswered || Boolean(thread.replies),
    thread: JSON.stringify(thread),
  });
};

async function writeLetter(context: MailToolContext, args: JsonObject, bcc: MailAddress[] = []): Promise<Letter> {
  const letter = {
    to: addressParam(args, 'to', true),
    cc: addressParam(args, 'cc'),
    bcc,
    subject: textParam(args, 'subject', { max: maxSubject }) ?? '',
    text: letterText(requiredText(args, 'text', maxText)),
    files: filesOf(args),
  };
  const answered = textParam(args, 'replyTo');
  return answered ? { ...letter, ...replyThreading((await loadMessage(context, answered)).mail) } : letter;
}

async function replyHead(context: MailToolContext, args: JsonObject) {
  const id = requiredText(args, 'id');
  const { mail, isAnswered } = await loadMessage(context, id);
  const { to, cc } = replyRecipients(mail, context.target.address, args.all === true);
  if (to.length === 0) throw new MailError('The message has no address to reply to.');
  // A stranger can name any number of people in a mail.
  refuseTooMany(to, 'to');
  refuseTooMany(cc, 'cc');
  return { id, mail, isAnswered, to, cc, subject: cutText(replySubject(mail.subject), maxSubject) };
}

/** Of a letter or a draft. */
async function build({ target }: MailToolContext, { quotes, ...letter }: Letter, args: JsonObject = {}) {
  const fileParts: Buffer[] = [];
  for (const file of letter.files) fileParts.push(await inTurns(filePart(file)));
  const text = quotes ? quoteReply(letter.text, quotes) : letter.text;
  const from = { address: target.address };
  const messageId = textParam(args, 'messageId');
  return buildMessage({ ...letter, text, from, messageId, autoReplied: args.autoReplied === true, fileParts });
}

/** Whoever called the tool has read them: an agent gives only their names. */
function filesOf({ files = [] }: JsonObject): MailFile[] {
  return files as MailFile[];
}

type Answered = Pick<LoadedMessage, 'mail' | 'isAnswered'>;

interface MailThread {
  isAnswered: boolean;
  /** Nothing where the mailbox did not say. */
  replies?: number;
  later?: number;
}

/** What has followed a letter. Some phones' programs only send, and mark nothing. */
async function threadOf(
  { mailbox }: MailToolContext,
  { mail: { messageId }, isAnswered }: Answered,
): Promise<MailThread> {
  const count = async (role: 'sent' | 'inbox', header: string) => {
    try {
      if (!messageId || !(await mailbox.special(role))) return 0;
      return (await mailbox.search({ role }, [`HEADER ${header}`, imapString(messageId)])).uids.length;
    } catch {
      return undefined;
    }
  };
  return { isAnswered, replies: await count('sent', 'In-Reply-To'), later: await count('inbox', 'References') };
}

/** `thread` is what the person was shown who allowed the letter: they may have answered themselves since. */
async function refuseMovedOn(context: MailToolContext, { thread }: JsonObject, answered: Answered): Promise<void> {
  if (thread === undefined) return;
  const before = asObject(tryParseJson(asText(thread)));
  const now = await threadOf(context, answered);
  const known = (['isAnswered', 'replies', 'later'] as const).filter((name) => before[name] !== undefined);
  if (known.some((name) => now[name] !== undefined && now[name] !== before[name])) {
    throw new MailError(
      'Not sent: while the person was asked, the letter was answered, or another one came in its thread. I read that first; if the reply is still wanted, I try it again, and they are asked about it as it is.',
    );
  }
  if (known.some((name) => now[name] === undefined)) {
    throw new MailError(
      'Not sent: the mailbox does not say now whether the letter was answered while the person was asked. I try it again in a moment.',
    );
  }
}

interface DeliverOptions {
  /** The message that this is a reply to. */
  answered?: string;
  /** Also when the same letter may have gone out before. */
  again?: boolean;
}

/** Sends it once. After the server took it nothing here fails any more: what did not work is told in notes. */
async function deliverMail(
  context: MailToolContext,
  letter: Letter,
  message: BuiltMessage,
  { answered, again }: DeliverOptions = {},
): Promise<McpToolResult> {
  const { mailbox, target, copies: providers } = context;
  const { to, cc, bcc, subject } = letter;
  const { messageId } = message;
  const recipients = [...new Set([...to, ...cc, ...bcc].map(({ address }) => address))];
  const noted = { messageId, to: recipients.toSorted().join(', '), subject, at: Date.now(), isSent: false };
  if (!again) refuseSecondTry(target, noted);
  const { rejected } = await send(context, recipients, message.raw, noted);
  const notes = rejected.length > 0 ? [`Not delivered to: ${rejected.join(', ')}.`] : [];
  const afterwards = async (work: () => Promise<unknown>, failure: string) => {
    await work().catch(() => notes.push(failure));
  };
  if (answered) {
    const mark = () => mailbox.store(answered, '+', ['\\Answered', '\\Seen']);
    await afterwards(mark, 'The reply mark on the original could not be set.');
  }
  const keep = async () => {
    try {
      const isKept =
        mailServiceOfHost(target.smtp.host) === 'gmail' || (await providers.has(mailbox, messageId).catch(() => false));
      if (!isKept) await keepMessage(mailbox, withBlindCopies(message, bcc), sentFolder);
      forgetNotInSent(target, noted);
    } catch (error) {
      noteNotInSent(target, { ...noted, isSent: true });
      throw error;
    }
  };
  await afterwards(keep, 'Sent, but the copy in the Sent folder could not be saved.');

  const copies = [cc.length > 0 && `, cc ${peopleText(cc)}`, bcc.length > 0 && `, bcc ${peopleText(bcc)}`];
  const sent = `Sent "${subject}" to ${peopleText(to)}${copies.filter(Boolean).join('')}${filesText(letter)}.`;
  return mailResult([sent, ...notes].join(' '), { ...letterRecord(letter), messageId, sent: true, notes });
}

async function send(
  { target, sockets, timeoutMs, signal }: MailToolContext,
  recipients: string[],
  raw: Buffer,
  noted: LetterNotInSent,
): Promise<SendResult> {
  const assertCurrent = async () => {
    target.assertCurrent?.();
    if (signal?.aborted) throw new McpTransportError('The call was stopped.');
    await checkContactStops(target.contactStopFile, recipients);
  };
  await assertCurrent();
  const login = await target.login();
  try {
    return await sendMail({
      server: target.smtp,
      login,
      from: target.address,
      to: recipients,
      raw,
      sockets,
      timeoutMs,
      assertCurrent,
      // Before it goes: nothing may be left to do this afterwards.
      onLeave: () => noteNotInSent(target, noted),
    });
  } catch (error) {
    if (!(error instanceof McpTransportError && error.sent)) forgetNotInSent(target, noted);
    throw error instanceof SmtpError ? new MailError(`Not sent: ${error.message}`) : error;
  }
}

interface BuiltMessage {
  raw: Buffer;
  messageId: string;
}

/** Only the copy here names them, so that whoever looks for them in Sent finds what they got. */
function withBlindCopies(message: BuiltMessage, bcc: readonly MailAddress[]): BuiltMessage {
  if (bcc.length === 0) return message;
  const header = `${foldHeader('Bcc', bcc.map(formatAddress).join(', '))}\r\n`;
  return { ...message, raw: Buffer.concat([Buffer.from(header), message.raw]) };
}

interface Place {
  role: FolderRole;
  /** For a mailbox that has no such folder yet. */
  name: string;
  flags: readonly string[];
}

/**
 * Puts a message into a folder, and gives its id if the server tells it. Once more when that fails: the connection may
 * have been dead, and the folder may have another name now.
 */
async function keepMessage(
  mailbox: ImapMailbox,
  { raw, messageId }: BuiltMessage,
  { role, name, flags }: Place,
): Promise<string | undefined> {
  const keep = async () => mailbox.append(await folderForRole(mailbox, role, name), raw, flags);
  try {
    return await keep();
  } catch {
    await mailbox.folders(true);
    const asIt = ['HEADER Message-ID', imapString(messageId)];
    const isThere = (await mailbox.special(role)) && (await mailbox.search({ role }, asIt)).uids.length > 0;
    return isThere ? undefined : keep();
  }
}

/** Many providers put a copy of each letter into Sent themselves, a moment after they took it. Another would be a second one. */
export class ProviderCopies {
  /** Learned from the first letter of the connection. */
  #areMade?: boolean;

  constructor(private readonly waitMs = 5 * secondMs) {}

  /** Waits for the copy where one may come. */
  async has(mailbox: ImapMailbox, messageId: string): Promise<boolean> {
    if (!(await mailbox.special('sent'))) return false;
    const patience = { true: 4, undefined: 1, false: 0 }[`${this.#areMade}`];
    for (let waited = 0; ; waited += lookEveryMs) {
      const { uids } = await mailbox.search({ role: 'sent' }, ['HEADER Message-ID', imapString(messageId)]);
      const isThere = uids.length > 0;
      if (isThere || waited >= patience * this.waitMs) {
        this.#areMade = isThere;
        return isThere;
      }
      await sleep(Math.min(lookEveryMs, this.waitMs), undefined, { ref: false });
    }
  }
}

interface Letter {
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  subject: string;
  text: LetterText;
  /** What it answers, which stands below. */
  quotes?: LoadedMessage['mail'];
  files: readonly MailFile[];
  inReplyTo?: string;
  references?: string[];
}

/** The letter as a tool's record shows it. */
function letterRecord({ to, cc, bcc, subject, files }: Letter): JsonObject {
  const names = files.map(({ name }) => name);
  return {
    to: peopleText(to),
    cc: peopleText(cc),
    bcc: peopleText(bcc),
    subject,
    ...(names.length > 0 && { files: names }),
  };
}

/** " with a.pdf", for the end of a sentence. */
function filesText({ files }: Letter): string {
  return files.length > 0 ? ` with ${files.map(({ name }) => name).join(', ')}` : '';
}
