import type { JsonObject } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { inTurns } from '../../../../machine/in-turns.ts';
import { givenText } from '../../../tools/given-text.ts';
import { imapString } from '../imap/imap-strings.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { buildMessage } from '../mime/build-message.ts';
import { filePart, type MailFile } from '../mime/file-part.ts';
import type { MailAddress } from '../mime/mail-address.ts';
import { quoteReply, replyRecipients, replySubject, replyThreading } from '../mime/replies.ts';
import { addressParam, refuseTooMany, requiredText, textParam } from '../rules/mail-params.ts';
import { deliverMail } from './deliver-mail.ts';
import { maxSubject, peopleText } from './header-text.ts';
import { keepMessage } from './keep-message.ts';
import { filesText, type Letter, letterRecord } from './letter.ts';
import { type LoadedMessage, loadMessage } from './load-message.ts';
import { type MailTool, type MailToolContext, mailResult } from './mail-tool-context.ts';

const maxText = 500_000;
const draftsFolder = { role: 'drafts', name: 'Drafts', flags: ['\\Draft', '\\Seen'] } as const;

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
  const text = requiredText(args, 'text', maxText);
  const { id, mail, isAnswered, ...head } = await replyHead(context, args);
  await refuseMovedOn(context, args, { mail, isAnswered });
  const letter = { ...head, bcc: [], text: quoteReply(text, mail), files: filesOf(args), ...replyThreading(mail) };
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
    answered: isAnswered || thread.replies > 0,
    thread: JSON.stringify(thread),
  });
};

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

type Answered = Pick<LoadedMessage, 'mail' | 'isAnswered'>;

/** What has followed a letter. Some phones' programs only send, and mark nothing. */
async function threadOf({ mailbox }: MailToolContext, { mail: { messageId }, isAnswered }: Answered) {
  const count = async (role: 'sent' | 'inbox', header: string) => {
    try {
      return messageId ? (await mailbox.search({ role }, [`HEADER ${header}`, imapString(messageId)])).uids.length : 0;
    } catch {
      return 0;
    }
  };
  return { isAnswered, replies: await count('sent', 'In-Reply-To'), later: await count('inbox', 'References') };
}

/** `thread` is what the person was shown who allowed the letter: they may have answered themselves since. */
async function refuseMovedOn(context: MailToolContext, { thread }: JsonObject, answered: Answered): Promise<void> {
  if (thread === undefined || thread === JSON.stringify(await threadOf(context, answered))) return;
  throw new MailError(
    'Not sent: while the person was asked, the letter was answered, or another one came in its thread. I read that first; if the reply is still wanted, I try it again, and they are asked about it as it is.',
  );
}

async function writeLetter(context: MailToolContext, args: JsonObject, bcc: MailAddress[] = []): Promise<Letter> {
  const letter = {
    to: addressParam(args, 'to', true),
    cc: addressParam(args, 'cc'),
    bcc,
    subject: textParam(args, 'subject', { max: maxSubject }) ?? '',
    text: requiredText(args, 'text', maxText),
    files: filesOf(args),
  };
  const answered = textParam(args, 'replyTo');
  return answered ? { ...letter, ...replyThreading((await loadMessage(context, answered)).mail) } : letter;
}

async function build({ target }: MailToolContext, letter: Letter, args: JsonObject = {}) {
  const fileParts: Buffer[] = [];
  for (const file of letter.files) fileParts.push(await inTurns(filePart(file)));
  const from = { address: target.address };
  const messageId = textParam(args, 'messageId');
  return buildMessage({ ...letter, from, messageId, autoReplied: args.autoReplied === true, fileParts });
}

/** Whoever called the tool has read them: an agent gives only their names. */
function filesOf({ files = [] }: JsonObject): MailFile[] {
  return files as MailFile[];
}
