import type { JsonObject } from '../../../../common/json.ts';
import type { AppConnection, McpTool, McpToolResult, ToolCallOptions } from '../../mcp/app-connection.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import { imapString } from '../imap/imap-strings.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget, UndeliveredLetter } from '../mail-target.ts';
import { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { failedLetter } from '../mime/delivery-report.ts';
import { ImapIdleWatcher, type WatchPace } from '../watch/imap-idle-watcher.ts';
import { ProviderCopies } from './compose-mail.ts';
import { peopleText, subjectText } from './header-text.ts';
import { mailTools, runMailTool } from './mail-tool-table.ts';

/** A report holds little before the letter itself, of which the headers suffice. */
const reportStart = 'BODY.PEEK[]<0.262144>';

export interface MailboxOptions extends MailSockets {
  /** How long the mail servers may take for an answer. */
  timeoutMs?: number;
  /** How long a letter's copy in Sent is waited for, which the provider may make. */
  copyMs?: number;
  watcher?: WatchPace;
  /** Closes the mailbox. */
  signal?: AbortSignal;
}

/** Logs in, and watches for new mail when the target wants to hear of it. */
export async function openMailbox(target: MailTarget, options: MailboxOptions = {}): Promise<MailboxConnector> {
  const { net, tls, timeoutMs, copyMs, watcher: pace, signal } = options;
  const sockets = { net, tls };
  const mailbox = new ImapMailbox(target, { sockets, timeoutMs });
  try {
    await mailbox.folders();
    signal?.throwIfAborted();
  } catch (error) {
    await mailbox.close().catch(() => {});
    throw error;
  }
  const undelivered = (report: string) => mailbox.exclusive(() => undeliveredLetter(mailbox, report));
  const watcher = target.onNewMail && new ImapIdleWatcher(target, { sockets, timeoutMs, undelivered, ...pace });
  watcher?.start();
  const connector = new MailboxConnector(target, mailbox, watcher, { sockets, timeoutMs, copyMs });
  signal?.addEventListener('abort', () => void connector.close(), { once: true });
  return connector;
}

/** An open mailbox, whose tools are called like those of an MCP server. One call runs at a time. */
class MailboxConnector implements AppConnection {
  readonly info = { name: 'mail', version: '1', protocolVersion: 'ostrel-mail/1' };
  closed = false;
  readonly #copies: ProviderCopies;

  constructor(
    private readonly target: MailTarget,
    private readonly mailbox: ImapMailbox,
    private readonly watcher: ImapIdleWatcher | undefined,
    private readonly options: { sockets?: MailSockets; timeoutMs?: number; copyMs?: number },
  ) {
    this.#copies = new ProviderCopies(options.copyMs);
  }

  async listTools(): Promise<McpTool[]> {
    return structuredClone(mailTools);
  }

  async callTool(name: string, args: JsonObject = {}, options: ToolCallOptions = {}): Promise<McpToolResult> {
    const { signal, timeoutMs = this.options.timeoutMs } = options;
    this.#assertOpen(signal);
    const { mailbox, target } = this;
    const { sockets } = this.options;
    return mailbox.exclusive(() => {
      this.#assertOpen(signal);
      return runMailTool({ mailbox, target, copies: this.#copies, sockets, timeoutMs, signal }, name, args);
    });
  }

  /** They never change. */
  onToolsChanged(): () => void {
    return () => {};
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    this.watcher?.close();
    await this.mailbox.close();
  }

  #assertOpen(signal: AbortSignal | undefined): void {
    if (this.closed) throw new McpTransportError('The mail connection was closed.');
    signal?.throwIfAborted();
  }
}

/**
 * The letter that a delivery report gives back. Anybody can write such a report, and spammers have many sent to addresses
 * that they misuse, so only a letter that lies in Sent counts.
 */
async function undeliveredLetter(mailbox: ImapMailbox, report: string): Promise<UndeliveredLetter | undefined> {
  const { uid } = await mailbox.locate(report);
  const found = (await mailbox.fetch([uid], reportStart)).get(uid);
  const letter = found && failedLetter(found.bytes());
  if (!letter || !(await mailbox.special('sent'))) return undefined;
  const {
    uids: [copy],
  } = await mailbox.search({ role: 'sent' }, ['HEADER Message-ID', imapString(letter)]);
  if (copy === undefined) return undefined;
  const { to = [], subject } = (await mailbox.fetch([copy], 'ENVELOPE')).get(copy)?.envelope ?? {};
  return { letter, report, to: peopleText(to), subject: subjectText(subject) };
}
