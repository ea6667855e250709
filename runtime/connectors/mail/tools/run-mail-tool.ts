import type { JsonObject } from '../../../../common/json.ts';
import type { McpToolResult } from '../../mcp/app-connection.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { replyToMail, saveDraft, sendLetter, tellReplyHead } from './compose-mail.ts';
import type { MailTool, MailToolContext } from './mail-tool-context.ts';
import { createMailFolder, deleteMail, findMail, listMailFolders, markMail, moveMail } from './organise-mail.ts';
import { readMail } from './read-mail.ts';
import { saveAttachment } from './save-attachment.ts';
import { searchMail } from './search-mail.ts';

const runs = new Map<string, MailTool>(
  Object.entries({
    search: searchMail,
    read: readMail,
    save_attachment: saveAttachment,
    folders: listMailFolders,
    draft: saveDraft,
    send: sendLetter,
    reply: replyToMail,
    // Not for agents: the question to the person takes the one, and an id that names no mailbox the other.
    reply_head: tellReplyHead,
    find: findMail,
    move: moveMail,
    mark: markMail,
    create_folder: createMailFolder,
    delete: deleteMail,
  }),
);

/** What the agent can act on is an answer; every other failure goes to whoever holds the connection. */
export async function runMailTool(context: MailToolContext, name: string, args: JsonObject): Promise<McpToolResult> {
  context.target.assertCurrent?.();
  try {
    const run = runs.get(name);
    if (!run) throw new MailError(`There is no mail tool "${name.slice(0, 40)}".`);
    return await run(context, args);
  } catch (error) {
    if (!(error instanceof MailError)) throw error;
    return { content: [{ type: 'text', text: error.message }], isError: true };
  }
}
