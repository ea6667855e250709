import type { Services } from '../../services.ts';
import { folderOfRun } from '../../splits/folder-of-run.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { type Attached, attachmentsFromRefs } from './agent-attachments.ts';

interface HandingOver {
  agentId: string;
  runId: string;
  /** The chat that gets them; without one, they leave the company. */
  chatId?: string;
}

/** The files that an agent hands over in a turn. */
export function filesOfTurn(services: Services, handing: HandingOver, refs: string[]): Promise<Attached> {
  const folder = folderOfRun(services, handing.runId);
  return attachmentsFromRefs(services, handing.agentId, refs, { folder, maySee: handsOver(services, handing) });
}

/** Says of a stored file whether it may go there: a colleague whom the agent works for gets none that they may not see. */
export function handsOver(
  services: Services,
  { runId, chatId }: Pick<HandingOver, 'runId' | 'chatId'>,
): (fileId: string) => boolean {
  const view = colleagueView(services, runId);
  const isForThem = view !== undefined && (chatId === undefined || view.readsFrom(chatId) !== undefined);
  return (fileId) => {
    if (!isForThem || view.seesFile(fileId)) return true;
    // What the agent made in a chat of theirs stands in no line yet.
    const { conversationId, createdAt } = services.media.library.get(fileId) ?? {};
    return conversationId !== undefined && createdAt !== undefined && view.reads({ conversationId, createdAt });
  };
}
