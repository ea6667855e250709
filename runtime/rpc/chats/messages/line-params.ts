import { maxAttachments } from '../../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { readFields } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { readParams, rejectParam } from '../../../../common/fields/params.ts';
import type { Attachment, Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';

const maxDurationMs = 604_800_000;

const attachmentFields = {
  fileId: is.text(64),
  name: is.text(200).maybe(),
  durationMs: is.number(0, maxDurationMs).maybe(),
};

/** With `fromStore`, names and durations are the store's alone. `fileOf` is the store as the caller may use it. */
export function readAttachments(
  services: Services,
  sent: unknown,
  { max = maxAttachments, fromStore = false, fileOf = (fileId: string) => services.files.get(fileId) } = {},
): Attachment[] {
  const entries = sent ?? [];
  if (!Array.isArray(entries) || entries.length > max)
    rejectParam('attachments', `a list of at most ${max} attachments`);
  return entries.map(readParams).map((entry) => {
    const given = readFields(attachmentFields, entry);
    const file = fileOf(given.fileId);
    if (!file) rejectParam('attachments', 'files uploaded with files.upload');
    const { id: fileId, mime, size, width, height } = file;
    const name = fromStore ? file.name : (given.name ?? file.name);
    const durationMs = fromStore ? file.durationMs : (file.durationMs ?? given.durationMs);
    return dropUndefined({ fileId, name, mime, size, width, height, durationMs });
  });
}

type Level = Partial<Pick<Message, 'priority' | 'silent'>>;

export function readLineLevel({ priority, silent }: Level): Level {
  if (silent && priority === 'important') rejectParam('silent', 'either silent or priority important, not both');
  return { priority, silent: silent || undefined };
}
