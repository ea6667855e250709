import { MailError } from '../mailbox/mail-error.ts';
import { openAttachments } from '../mime/parse-message.ts';
import { requiredText } from '../rules/mail-params.ts';
import { loadWhole } from './load-message.ts';
import type { MailTool } from './mail-tool-context.ts';

/** Whoever called the tool stores the file, as it does with those of every app. */
export const saveAttachment: MailTool = async (context, args) => {
  const { number = 1 } = args;
  const attachments = openAttachments(await loadWhole(context, requiredText(args, 'id')));
  const wanted = attachments[Number(number) - 1];
  if (!wanted) throw new MailError(`There is no attachment ${number}: the message has ${attachments.length}.`);
  const { name, type, size, bytes } = wanted;
  if (size === 0) throw new MailError(`${name} is empty.`);
  const uri = `attachment:/${encodeURIComponent(name)}`;
  return {
    content: [
      { type: 'text', text: `Attachment ${number} of ${attachments.length}: ${name}` },
      { type: 'resource', resource: { uri, mimeType: type, blob: bytes.toString('base64') } },
    ],
    structuredContent: { name, type, size },
  };
};
