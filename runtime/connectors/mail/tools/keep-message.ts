import { imapString } from '../imap/imap-strings.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import type { FolderRole } from '../mailbox/mail-folders.ts';
import { folderForRole } from './mail-tool-context.ts';

export interface BuiltMessage {
  raw: Buffer;
  messageId: string;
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
export async function keepMessage(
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
