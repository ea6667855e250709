import { batchesOf } from '../../../../common/batches.ts';
import type { ChatExport } from '../../../../common/chats/answers.ts';
import { rpc } from '../../foundation/link/rpc.ts';

const perCall = 500;

/** The first answer's folder takes all the others. */
export async function exportAllChats(ids: readonly string[], chosen?: string): Promise<ChatExport> {
  const total = { dir: chosen, chats: 0, messages: 0, files: 0 };
  for (const conversationIds of batchesOf(ids, perCall)) {
    const part = await rpc.call('chats.export', { conversationIds, dir: total.dir });
    total.dir = part.dir;
    for (const count of ['chats', 'messages', 'files'] as const) total[count] += part[count];
  }
  return { ...total, dir: total.dir ?? '' };
}
