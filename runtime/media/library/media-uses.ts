import { previewText } from '../../../common/chats/preview-text.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { FileUses, UsingLine } from '../../../common/records/file-uses.ts';
import type { Services } from '../../services.ts';
import { usesInWords, usesOf } from '../clean-up/file-uses.ts';
import { shownFileIds } from './shown-file-ids.ts';

const maxLookedAt = 50;
const maxAlongside = 20;

/** What still uses a file, in the words the person needs to decide on deleting it. */
export function mediaUses(services: Services, fileId: string): FileUses {
  const { chats, files } = services;
  const uses = usesOfStored(services, fileId);
  const lines = new Map(uses.messages.map(({ id }) => [id, chats.message(id)]));
  const messages = uses.messages.map((use) => {
    const line = lines.get(use.id);
    const chat = chats.get(use.conversationId)?.title || undefined;
    return dropUndefined<UsingLine>({ ...use, chat, preview: line && previewText(line.body, line.attachments, 60) });
  });

  const others = new Set([...lines.values()].flatMap((line) => (line ? shownFileIds(line) : [])));
  others.delete(fileId);
  const alongside = [...others]
    .slice(0, maxLookedAt)
    .flatMap((id) => files.get(id) ?? [])
    .filter(({ id }) => {
      const { messages, moreMessages, mentions, other } = usesOfStored(services, id);
      return !moreMessages && !mentions && other.length === 0 && messages.every((use) => lines.has(use.id));
    })
    .slice(0, maxAlongside)
    .map(({ id, name }) => ({ fileId: id, name }));
  return { ...uses, messages, ...(alongside.length > 0 && { alongside }) };
}

/** Deletes a file for good, with the messages that the person agreed to delete. */
export function deleteMedia(services: Services, fileId: string, messageIds: readonly string[]): void {
  const uses = usesOfStored(services, fileId);
  if (uses.busy) refuse('An agent is working with this file right now. Try again when it is done.', uses);
  if (uses.other.length > 0) {
    const others = usesInWords({ messages: [], other: uses.other });
    refuse(`This file is still used by ${others}. Remove it there first.`, uses);
  }
  if (uses.moreMessages || uses.messages.some(({ id }) => !messageIds.includes(id))) {
    refuse(`This file is still in ${usesInWords(uses)}.`, uses);
  }

  for (const { id } of uses.messages) services.chats.removeMessage(id, humanId);
  const left = usesOfStored(services, fileId);
  if (left.busy || left.messages.length > 0 || left.other.length > 0) {
    refuse(`This file is still used by ${usesInWords(left) || 'an agent'}.`, left);
  }
  if (!services.files.remove(fileId)) refuse('The file is being stored right now. Try again in a moment.', left);
}

function usesOfStored({ db, files, paths, clock }: Services, fileId: string): FileUses {
  if (!files.get(fileId)) throw new OstrelError('not_found', 'This file does not exist.', { details: { fileId } });
  return usesOf(db, fileId, paths, clock.now());
}

function refuse(text: string, uses: FileUses): never {
  throw new OstrelError('conflict', text, { details: { uses } });
}
