import type { JsonObject } from '../../../../common/json.ts';
import type { AppConnection, McpTool, McpToolResult, ToolCallOptions } from '../../mcp/app-connection.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { ImapIdleWatcher, type WatchPace } from '../watch/imap-idle-watcher.ts';
import { mailTools } from './mail-tool-table.ts';
import { ProviderCopies } from './provider-copies.ts';
import { runMailTool } from './run-mail-tool.ts';
import { undeliveredLetter } from './undelivered-letter.ts';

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
