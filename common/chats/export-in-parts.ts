import { batchesOf } from '../batches.ts';
import type { ChatExport } from './method-answers.ts';

/** As many as one call of `chats.export` takes. */
const chatsPerCall = 500;

/** Writes any number of chats. The folder of the first answer takes all the others. */
export async function exportInParts(
  ids: readonly string[],
  chosen: string | undefined,
  write: (part: { conversationIds: string[]; dir?: string }) => Promise<ChatExport>,
): Promise<ChatExport> {
  const total = { dir: chosen, chats: 0, messages: 0, files: 0, missing: 0 };
  for (const conversationIds of batchesOf(ids, chatsPerCall)) {
    const part = await write({ conversationIds, dir: total.dir });
    total.dir = part.dir;
    for (const count of ['chats', 'messages', 'files', 'missing'] as const) total[count] += part[count];
  }
  return { ...total, dir: total.dir ?? '' };
}
