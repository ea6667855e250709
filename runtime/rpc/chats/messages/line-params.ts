import { maxAttachments } from '../../../../common/chats/line-limits.ts';
import { readFields } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { readParams, rejectParam } from '../../../../common/fields/params.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import { type Attachment, attachmentOf, type Message } from '../../../../common/records/message.ts';
import { attachedForOthers } from '../../../media/vision/photos-for-others.ts';
import type { Services } from '../../../services.ts';

const maxDurationMs = 604_800_000;

/** What the store alone knows, whoever sends the file. */
type AsStored = 'mime' | 'size' | 'width' | 'height' | 'original';

const attachmentFields = {
  fileId: is.text(64),
  name: is.text(200).maybe(),
  durationMs: is.number(0, maxDurationMs).maybe(),
} satisfies Record<Exclude<keyof Attachment, AsStored>, unknown>;

/**
 * What a caller attaches, as the readers of that chat get it; without one, as anybody would. `fileOf` is the store as the
 * caller may use it. With `fromStore`, names and durations are those that it gives.
 */
export async function readAttachments(
  services: Services,
  chatId: string | undefined,
  sent: unknown,
  { max = maxAttachments, fromStore = false, fileOf = (fileId: string) => services.files.get(fileId) } = {},
): Promise<Attachment[]> {
  const entries = sent ?? [];
  if (!Array.isArray(entries) || entries.length > max)
    rejectParam('attachments', `a list of at most ${max} attachments`);
  const attachments = entries.map(readParams).map((entry) => {
    const { fileId, name, durationMs, ...others } = readFields(attachmentFields, entry);
    others satisfies NothingElse;
    const file = fileOf(fileId);
    if (!file) rejectParam('attachments', 'files uploaded with files.upload');
    if (fromStore) return attachmentOf(file);
    return attachmentOf({ ...file, name: name ?? file.name, durationMs: file.durationMs ?? durationMs });
  });
  return attachedForOthers(services, chatId, attachments);
}

type Level = Partial<Pick<Message, 'priority' | 'silent'>>;

export function readLineLevel({ priority, silent }: Level): Level {
  if (silent && priority && priority !== 'normal')
    rejectParam('silent', `either silent or priority ${priority}, not both`);
  return { priority, silent: silent || undefined };
}
