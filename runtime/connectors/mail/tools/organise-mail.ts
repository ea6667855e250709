import { dropUndefined } from '../../../../common/columns.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { requiredText } from '../rules/mail-params.ts';
import { folderForRole, type MailTool, mailResult } from './mail-tool-context.ts';

const maxFolderName = 200;

export const listMailFolders: MailTool = async ({ mailbox }) => {
  const folders = await mailbox.folders(true);
  const lines = folders.map(
    ({ name, use, selectable }) => `${name}${use ? ` (${use})` : ''}${selectable ? '' : ' – container only'}`,
  );
  const records = folders.map(({ name, use, selectable }) => dropUndefined({ name, role: use, selectable }));
  return mailResult(lines.join('\n') || 'No folders.', { folders: records });
};

export const findMail: MailTool = async ({ mailbox }, args) => {
  await mailbox.locate(requiredText(args, 'id'));
  return mailResult('It is there.', {});
};

export const moveMail: MailTool = async ({ mailbox }, args) => {
  const { folder, id } = await mailbox.move(requiredText(args, 'id'), requiredText(args, 'folder', maxFolderName));
  return mailResult(`Moved to ${folder.name}.${id ? ` New id: ${id}` : ''}`, { folder: folder.name, id });
};

export const markMail: MailTool = async ({ mailbox }, args) => {
  const { read, flagged } = args;
  const marks = [
    { value: read, flag: '\\Seen', yes: 'read', no: 'unread' },
    { value: flagged, flag: '\\Flagged', yes: 'flagged', no: 'not flagged' },
  ].filter(({ value }) => typeof value === 'boolean');
  if (marks.length === 0) throw new MailError('Say read and/or flagged (true or false).');
  const id = requiredText(args, 'id');
  for (const { value, flag } of marks) await mailbox.store(id, value ? '+' : '-', [flag]);
  const parts = marks.map(({ value, yes, no }) => (value ? yes : no));
  return mailResult(`Marked ${parts.join(' and ')}.`, dropUndefined({ read, flagged }));
};

export const createMailFolder: MailTool = async ({ mailbox }, args) => {
  const { name } = await mailbox.create(requiredText(args, 'name', maxFolderName));
  return mailResult(`Created the folder ${name}.`, { folder: name });
};

export const deleteMail: MailTool = async ({ mailbox }, args) => {
  const id = requiredText(args, 'id');
  const { folder } = await mailbox.locate(id);
  const trash = await folderForRole(mailbox, 'trash', 'Trash');
  if (folder.wire !== trash.wire) {
    const { id: newId } = await mailbox.move(id, trash.name);
    const record = { folder: trash.name, id: newId, permanent: false };
    return mailResult(`Moved to ${trash.name}.${newId ? ` id: ${newId}` : ''}`, record);
  }
  const expunged = await mailbox.expunge(id);
  const text = expunged
    ? 'Deleted for good (it was in Trash).'
    : 'Marked as deleted; the server removes it when the folder is cleaned up.';
  return mailResult(text, { permanent: true, expunged });
};
