import type { JsonObject } from '../../../../common/json.ts';
import type { McpTool, McpToolAnnotations, McpToolResult } from '../../mcp/app-connection.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { maxAddresses, maxLetterFiles } from '../rules/mail-params.ts';
import { replyToMail, saveDraft, sendLetter, tellReplyHead } from './compose-mail.ts';
import type { MailTool, MailToolContext } from './mail-tool-context.ts';
import { createMailFolder, deleteMail, findMail, listMailFolders, markMail, moveMail } from './organise-mail.ts';
import { readMail, saveAttachment } from './read-mail.ts';
import { searchMail } from './search-mail.ts';

const text = (description: string) => ({ type: 'string', description });
const people = (description: string) => ({
  anyOf: [{ type: 'string' }, { type: 'array', items: { type: 'string' }, maxItems: maxAddresses }],
  description,
});
const flag = (description?: string) => ({ type: 'boolean', ...(description && { description }) });
const messageId = text('A message id from search (mailbox:folder/uidvalidity/uid).');

const again = flag('true: also when an earlier try of the same letter may have gone out.');

const files = {
  type: 'array',
  items: { type: 'string' },
  maxItems: maxLetterFiles,
  description: 'Paths (absolute, or from the workspace) or stored files to attach, 25 MB together.',
};

const message = {
  to: people('Recipient address(es).'),
  cc: people('Copy to.'),
  subject: text('Subject.'),
  text: text('Plain text body.'),
  files,
  replyTo: messageId,
};

/** What a tool does: whether it changes anything, may destroy, may be repeated, and reaches other people. */
const reads = hints(true, false, true, false);
const adds = hints(false, false, false, false);
const sends = hints(false, false, false, true);
const changes = hints(false, false, true, false);
const deletes = hints(false, true, true, false);

const table: { definition: McpTool; run: MailTool }[] = [
  tool(
    'search',
    searchMail,
    'Search mail',
    'Finds emails in a folder (default INBOX), newest first. "sent" holds every mail sent from this mailbox by any of us – to: <address or domain> there shows who already got mail from us. Bounces show as automatic (delivery report); folders names the folders server rules sort mail into. All filters are optional and combine; without any, the newest messages. Returns ids for read, reply, move, mark and delete.',
    reads,
    {
      query: text('Words anywhere in the message (Gmail search syntax works on Gmail).'),
      from: text('Sender address or name contains.'),
      to: text('Recipient contains.'),
      subject: text('Subject contains.'),
      unread: flag('true: only unread; false: only read.'),
      flagged: flag('true: only flagged (starred).'),
      since: text('On or after this date (YYYY-MM-DD).'),
      before: text('Before this date (YYYY-MM-DD).'),
      folder: text('Folder name or "sent", "drafts", "trash", "spam", "archive" (default INBOX).'),
      limit: { type: 'integer', minimum: 1, maximum: 50, description: 'How many (default 20, at most 50).' },
      skip: { type: 'integer', minimum: 0, description: 'Reads on: how many of the newest I have read.' },
    },
  ),
  tool(
    'read',
    readMail,
    'Read a message',
    'The full text of one message (HTML mail as plain text; a long one in portions of 50 KB) with its headers and the list of attachments (name, type, size).',
    reads,
    {
      id: messageId,
      offset: { type: 'integer', minimum: 0, description: 'The character of the text to go on from.' },
    },
    ['id'],
  ),
  tool(
    'save_attachment',
    saveAttachment,
    'Save an attachment',
    'Saves one attachment of a message as a file: under path, or among the stored files, and gives its fileId and path. files.read with that path shows the text, also of a PDF or an Office document.',
    reads,
    {
      id: messageId,
      number: { type: 'integer', minimum: 1, description: 'Which one, counted as read lists them (default 1).' },
      path: text('Where it is to be filed: a new file, with its name (absolute, or from the workspace).'),
    },
    ['id'],
  ),
  tool(
    'folders',
    listMailFolders,
    'List folders',
    'The mailbox folders with their role (inbox, sent, drafts, trash, junk, archive).',
    reads,
  ),
  tool(
    'draft',
    saveDraft,
    'Save a draft',
    'Saves a message in Drafts without sending it. replyTo (a message id) makes it a reply in that thread.',
    adds,
    message,
    ['to', 'subject', 'text'],
  ),
  tool(
    'send',
    sendLetter,
    'Send a message',
    'Sends an email from this mailbox over its SMTP server and keeps the copy in Sent, the record of everything sent from here. replyTo (a message id) threads it as a reply.',
    sends,
    { ...message, bcc: people('Blind copy to.'), again },
    ['to', 'subject', 'text'],
  ),
  tool(
    'reply',
    replyToMail,
    'Reply to a message',
    'Sends a reply to a message (to its sender, or with all: true to everyone on it), quoting the original, in the same thread.',
    sends,
    { id: messageId, text: text('My reply (plain text).'), files, all: flag('Reply to all recipients.'), again },
    ['id', 'text'],
  ),
  tool(
    'move',
    moveMail,
    'Move a message',
    'Moves a message to another folder (a name, or "archive", "spam", "inbox" …). Returns its new id.',
    changes,
    { id: messageId, folder: text('Target folder.') },
    ['id', 'folder'],
  ),
  tool(
    'mark',
    markMail,
    'Mark a message',
    'Marks a message read or unread, flagged or not.',
    changes,
    { id: messageId, read: flag(), flagged: flag() },
    ['id'],
  ),
  tool(
    'create_folder',
    createMailFolder,
    'Create a folder',
    'Creates a folder ("Projects" or "Projects/Client A" for one inside another).',
    adds,
    { name: text('Folder name.') },
    ['name'],
  ),
  tool(
    'delete',
    deleteMail,
    'Delete a message',
    'Moves a message to Trash. A message already in Trash is deleted for good.',
    deletes,
    { id: messageId },
    ['id'],
  ),
];

export const mailTools: McpTool[] = table.map(({ definition }) => definition);

const runs = new Map<string, MailTool>([
  ...table.map(({ definition, run }) => [definition.name, run] as const),
  // Not for agents: the question to the person takes the one, and an id that names no mailbox the other.
  ['reply_head', tellReplyHead],
  ['find', findMail],
]);

/**
 * Whatever agents do in a mailbox comes through here. What the agent can act on is an answer; every other failure goes to whoever
 * holds the connection. Beside this, `new-mail-wake.ts` tells an agent of new letters, with sender and subject.
 */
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

function tool(
  name: string,
  run: MailTool,
  title: string,
  description: string,
  annotations: McpToolAnnotations,
  properties: JsonObject = {},
  required: string[] = [],
) {
  const inputSchema = { type: 'object', properties, required, additionalProperties: false };
  return { definition: { name, title, description, inputSchema, annotations: { title, ...annotations } }, run };
}

function hints(
  readOnlyHint: boolean,
  destructiveHint: boolean,
  idempotentHint: boolean,
  openWorldHint: boolean,
): McpToolAnnotations {
  return { readOnlyHint, destructiveHint, idempotentHint, openWorldHint };
}
