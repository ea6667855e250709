import { blockFileIds } from '../../../../common/blocks/block-file-ids.ts';
import { errorText } from '../../../../common/errors.ts';
import { isFileId } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { type Attachment, kindOf, type Message } from '../../../../common/records/message.ts';
import { notQueued } from '../../../media/clean-up/reclaim-queue.ts';
import { MediaRepo } from '../../../media/media-repo.ts';
import type { Services } from '../../../services.ts';

/**
 * Offers files for clean-up once the change is committed; the store keeps those still in use. The ids are gathered
 * now. A failure costs only disk space, so it never fails the caller.
 */
export function reclaimFiles(services: Services, gather: () => readonly string[], what = 'files'): void {
  const { db, files } = services;
  let ids: string[] = [];
  const quietly = (step: () => void) => {
    try {
      step();
    } catch (error) {
      services.log.debug(`${what} not queued for clean-up`, { count: ids.length, error: errorText(error) });
    }
  };
  quietly(() => {
    ids = notQueued(db, [...new Set(gather())].filter(isFileId));
    if (ids.length > 0) db.afterCommit(() => quietly(() => files.reclaim(ids)));
  });
}

export function attachmentFileIds(attachments: readonly Attachment[]): string[] {
  return attachments.flatMap(({ fileId, original }) => [fileId, original ?? '']).filter(isFileId);
}

export function messageFileIds(line: Message): string[] {
  return [...attachmentFileIds(line.attachments), ...(kindOf(line).hasBlocks ? blockFileIds(line.body) : [])];
}

export function chatFileIds(services: Services, { id, settings }: Conversation): string[] {
  return [
    ...new MediaRepo(services.db).fileIdsIn(id),
    ...services.chats.messageStore.withFiles(id, 'all').flatMap(messageFileIds),
    ...attachmentFileIds(services.chats.draft(id)?.attachments ?? []),
    ...(settings.image ? [settings.image] : []),
  ];
}
