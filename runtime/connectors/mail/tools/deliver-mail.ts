import { mailServiceOfHost } from '../../../../common/connectors/mail-services.ts';
import type { McpToolResult } from '../../mcp/app-connection.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { LetterNotInSent } from '../mail-target.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { checkContactStops } from '../rules/contact-stops.ts';
import { type SendResult, sendMail } from '../smtp/send-mail.ts';
import { SmtpError } from '../smtp/smtp-error.ts';
import { peopleText } from './header-text.ts';
import { type BuiltMessage, keepMessage } from './keep-message.ts';
import { filesText, type Letter, letterRecord } from './letter.ts';
import { forgetNotInSent, noteNotInSent, refuseSecondTry } from './letters-not-in-sent.ts';
import { type MailToolContext, mailResult } from './mail-tool-context.ts';

interface DeliverOptions {
  /** The message that this is a reply to. */
  answered?: string;
  /** Also when the same letter may have gone out before. */
  again?: boolean;
}

const sentFolder = { role: 'sent', name: 'Sent', flags: ['\\Seen'] } as const;

/** Sends it once. After the server took it nothing here fails any more: what did not work is told in notes. */
export async function deliverMail(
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
      if (!isKept) await keepMessage(mailbox, message, sentFolder);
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
