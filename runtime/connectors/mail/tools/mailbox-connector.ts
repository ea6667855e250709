import type { JsonObject } from '../../../../common/json.ts';
import { refuseNotBuilt } from '../../../not-built.ts';
import type { AppConnection, McpTool, McpToolResult, ToolCallOptions } from '../../mcp/app-connection.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';

export interface MailboxOptions extends MailSockets {
  /** How long the mail servers may take for an answer. */
  timeoutMs?: number;
  /** Closes the mailbox. */
  signal?: AbortSignal;
}

/** Logs in, and watches for new mail when the target wants to hear of it. */
export function openMailbox(_target: MailTarget, _options: MailboxOptions = {}): Promise<MailboxConnector> {
  return refuseNotBuilt('mailboxes');
}

/** An open mailbox, whose tools are called like those of an MCP server. */
export class MailboxConnector implements AppConnection {
  readonly info = { name: 'mail', version: '1', protocolVersion: 'ostrel-mail/1' };

  async listTools(): Promise<McpTool[]> {
    return refuseNotBuilt('mail tools');
  }

  async callTool(_name: string, _args: JsonObject = {}, _options: ToolCallOptions = {}): Promise<McpToolResult> {
    return refuseNotBuilt('mail tools');
  }

  /** They never change. */
  onToolsChanged(): () => void {
    return () => {};
  }

  async close(): Promise<void> {}
}
