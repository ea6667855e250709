import { blockFileIds } from '../../../common/blocks/block-file-ids.ts';
import { humanId } from '../../../common/ids.ts';
import type { Attachment } from '../../../common/records/message.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';
import { othersIn } from '../../visibility/whom-it-reaches.ts';
import { linesShowing } from '../clean-up/file-uses.ts';
import { MediaRepo } from '../media-repo.ts';
import { readImageBytes } from './image-info.ts';
import { mayHaveMetadata, withoutMetadata } from './picture-alone.ts';
import { keepVisionCopy, visionCopyOf } from './vision-cache.ts';

const linesLookedAt = 20;

/** Whether others read there, or would read all that was said once they join. Without a chat, it leaves the company. */
export function isForOthers(services: Pick<Services, 'chats' | 'kv'>, chatId: string | undefined): boolean {
  if (chatId === undefined || services.chats.get(chatId)?.settings.history === 'full') return true;
  return othersIn(services, chatId).length > 0 || companyPcOf(services, chatId) !== undefined;
}

/** What is attached where others read it: photos without their place. Whoever sent one still saves the original. */
export async function attachedForOthers(
  services: Services,
  chatId: string | undefined,
  attachments: readonly Attachment[],
): Promise<Attachment[]> {
  if (attachments.length === 0 || !isForOthers(services, chatId)) return [...attachments];
  const attached: Attachment[] = [];
  for (const one of attachments) {
    const copy = one.original ? undefined : await photoAlone(services, one.fileId);
    attached.push(copy ? { ...one, fileId: copy.id, size: copy.size, original: one.fileId } : one);
  }
  return attached;
}

/** The same for the files that an agent shows in its line. */
export async function blocksForOthers(services: Services, chatId: string, body: string): Promise<string> {
  let shown = body;
  for (const id of isForOthers(services, chatId) ? blockFileIds(body) : []) {
    const copy = await photoAlone(services, id);
    if (!copy) continue;
    shown = shown.replaceAll(id, copy.id);
    services.files.reclaim([id]);
  }
  return shown;
}

/** Nothing for a file that tells no more than it shows. */
async function photoAlone(services: Services, fileId: string): Promise<StoredFile | undefined> {
  const { db, files } = services;
  const file = files.get(fileId);
  if (!file || !mayHaveMetadata(file.mime)) return undefined;
  // It may lie on a PC that is away: a line that quotes it goes out all the same.
  const bytes = await files.read(fileId).catch(() => undefined);
  const data = bytes && withoutMetadata(bytes, file.mime);
  if (!data || data === bytes) return undefined;
  const copy = await files.put(data, file.name, file.mime);
  const small = visionCopyOf(services, fileId);
  if (small && !visionCopyOf(services, copy.id))
    await keepVisionCopy(services, copy.id, { data: await readImageBytes(small.path), mime: small.mime });
  // Or it would stand in the library beside its copy, open to every agent.
  const media = new MediaRepo(db);
  if (!media.get(fileId)?.conversationId && !media.isKept(fileId)) media.remove(fileId);
  return copy;
}

/** What the owner gets who saves a photo that they had sent to others. */
export function ownOriginal({ db, chats }: Pick<Services, 'db' | 'chats'>, fileId: string): string {
  const attached = linesShowing(db, fileId, linesLookedAt).flatMap(({ id }) => {
    const line = chats.message(id);
    return line?.authorId === humanId ? line.attachments : [];
  });
  return attached.find((one) => one.fileId === fileId)?.original ?? fileId;
}
