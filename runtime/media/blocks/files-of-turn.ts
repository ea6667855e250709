import type { Services } from '../../services.ts';
import { folderOfRun } from '../../splits/folder-of-run.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { type Attached, attachmentsFromRefs } from './agent-attachments.ts';

interface HandingOver {
  agentId: string;
  runId: string;
  /** The chat that gets them; without one, they leave the company. */
  chatId?: string;
  mayRead?: boolean;
}

/** The files that an agent hands over in a turn. A colleague whom it works for gets none that they may not see. */
export function filesOfTurn(
  services: Services,
  { agentId, runId, chatId, mayRead }: HandingOver,
  refs: string[],
): Promise<Attached> {
  const maySee = openToTurn(services, { runId, chatId });
  return attachmentsFromRefs(services, agentId, refs, { folder: folderOfRun(services, runId), mayRead, maySee });
}

/** Says of stored files whether a turn may hand them over. `lineId` is the line that shows them. */
export function openToTurn(
  services: Services,
  { runId, chatId, lineId }: { runId?: string; chatId?: string; lineId?: string },
): (fileId: string) => boolean {
  const view = colleagueView(services, runId);
  const isForThem = view !== undefined && (chatId === undefined || view.readsFrom(chatId) !== undefined);
  return (fileId) => {
    if (!isForThem || view.seesFile(fileId, { besides: lineId })) return true;
    // What the agent made in a chat of theirs stands in no line yet.
    const { conversationId, createdAt } = services.media.library.get(fileId) ?? {};
    return conversationId !== undefined && createdAt !== undefined && view.reads({ conversationId, createdAt });
  };
}
