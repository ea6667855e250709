import type { JsonObject } from '../../../../common/json.ts';
import type { McpToolResult } from '../../mcp/app-connection.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import type { FolderRole, MailFolder } from '../mailbox/mail-folders.ts';
import type { ProviderCopies } from './compose-mail.ts';

/** What one tool call works with. */
export interface MailToolContext {
  mailbox: ImapMailbox;
  target: MailTarget;
  copies: ProviderCopies;
  sockets?: MailSockets;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export type MailTool = (context: MailToolContext, args: JsonObject) => Promise<McpToolResult>;

/** A text for the agent, and the same as a record. */
export function mailResult(text: string, structuredContent: object): McpToolResult {
  return { content: [{ type: 'text', text }], structuredContent };
}

/** The folder for it, made when the mailbox has none. */
export async function folderForRole(mailbox: ImapMailbox, role: FolderRole, name: string): Promise<MailFolder> {
  return (await mailbox.special(role)) ?? mailbox.create(name);
}
