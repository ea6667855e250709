import { domainAllowed } from '../../../../common/web-hosts.ts';
import type { McpToolResult } from '../../mcp/app-connection.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { checkContactStops } from '../rules/contact-stops.ts';
import { type SendResult, sendMail } from '../smtp/send-mail.ts';
import { SmtpError } from '../smtp/smtp-error.ts';
import { peopleText } from './header-text.ts';
import { type Letter, letterRecord } from './letter.ts';
import { folderForRole, type MailToolContext, mailResult } from './mail-tool-context.ts';

interface BuiltMessage {
  raw: Buffer;
  messageId: string;
}

const gmailDomains = ['gmail.com', 'googlemail.com'];

/** Sends it once. After the server took it nothing here fails any more: what did not work is told in notes. */
export async function deliverMail(
  context: MailToolContext,
  letter: Letter,
  { raw, messageId }: BuiltMessage,
  answered?: string,
): Promise<McpToolResult> {
  const { mailbox, target } = context;
  const { rejected } = await send(context, letter, raw);
  const notes = rejected.length > 0 ? [`Not delivered to: ${rejected.join(', ')}.`] : [];
  const afterwards = async (work: () => Promise<unknown>, failure: string) => {
    await work().catch(() => notes.push(failure));
  };
  if (answered) {
    const mark = async () => mailbox.store(await mailbox.locate(answered), '+', ['\\Answered', '\\Seen']);
    await afterwards(mark, 'The reply mark on the original could not be set.');
  }
  if (!domainAllowed(gmailDomains, target.smtp.host)) {
    const keep = async () => mailbox.append(await folderForRole(mailbox, 'sent', 'Sent'), raw, ['\\Seen']);
    await afterwards(keep, 'Sent, but the copy in the Sent folder could not be saved.');
  }

  const { to, cc, bcc, subject } = letter;
  const copies = [cc.length > 0 && `, cc ${peopleText(cc)}`, bcc.length > 0 && `, bcc ${peopleText(bcc)}`];
  const sent = `Sent "${subject}" to ${peopleText(to)}${copies.filter(Boolean).join('')}.`;
  return mailResult([sent, ...notes].join(' '), { ...letterRecord(letter), messageId, sent: true, notes });
}

async function send(context: MailToolContext, { to, cc, bcc }: Letter, raw: Buffer): Promise<SendResult> {
  const { target, sockets, timeoutMs, signal } = context;
  const recipients = [...new Set([...to, ...cc, ...bcc].map(({ address }) => address))];
  const assertCurrent = async () => {
    target.assertCurrent?.();
    if (signal?.aborted) throw new McpTransportError('The call was stopped.');
    await checkContactStops(target.contactStopFile, recipients, target.paths);
  };
  await assertCurrent();
  const login = await target.login();
  try {
    const from = target.address;
    return await sendMail({ server: target.smtp, login, from, to: recipients, raw, sockets, timeoutMs, assertCurrent });
  } catch (error) {
    throw error instanceof SmtpError ? new MailError(`Not sent: ${error.message}`) : error;
  }
}
