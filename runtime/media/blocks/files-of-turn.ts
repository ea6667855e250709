import { isFileId } from '../../../common/ids.ts';
import { isAskedFor } from '../../security/gate/unasked-files.ts';
import type { Services } from '../../services.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';
import { othersIn } from '../../visibility/whom-it-reaches.ts';
import { folderOfRun } from '../paths/folder-of-run.ts';
import { attachedForOthers } from '../vision/photos-for-others.ts';
import { type Attached, attachmentsFromRefs } from './agent-attachments.ts';

interface HandingOver {
  agentId: string;
  runId: string;
  /** The chat that gets them; without one, they leave the company. */
  chatId?: string;
  mayRead?: boolean;
  /** The owner has let these very files go there. */
  isAllowed?: boolean;
}

/** The files that an agent hands over in a turn. Nobody gets one that they may not see. */
export async function filesOfTurn(
  services: Services,
  { agentId, runId, chatId, mayRead, isAllowed }: HandingOver,
  refs: string[],
): Promise<Attached> {
  const maySee = isAllowed ? undefined : openToTurn(services, { runId, chatId });
  const options = { folder: folderOfRun(services, runId), chatId, mayRead, maySee };
  const { attachments, errors } = await attachmentsFromRefs(services, agentId, refs, options);
  return { attachments: await attachedForOthers(services, chatId, attachments), errors };
}

/**
 * Says of a file whether a turn may hand it over: a stored one by its id, any other by its real path. `lineId` is the line
 * that shows it.
 */
export function openToTurn(
  services: Services,
  { runId, chatId, lineId }: { runId?: string; chatId?: string; lineId?: string },
): (file: string) => boolean {
  const view = colleagueView(services, runId);
  const isForThem = view !== undefined && (chatId === undefined || view.readsFrom(chatId) !== undefined);
  return (fileId) => {
    if (!isFileId(fileId)) return !view || !chatId || isPathForAll(services, { view, chatId, path: fileId });
    if (!isForThem || view.seesFile(fileId, { besides: lineId })) return true;
    // What the agent made in a chat of theirs stands in no line yet.
    const { conversationId, createdAt } = services.media.library.get(fileId) ?? {};
    return conversationId !== undefined && createdAt !== undefined && view.reads({ conversationId, createdAt });
  };
}

/** The workspace is open to members. Somebody outside gets what the turn has made, or what lies there for them. */
function isPathForAll(
  services: Services,
  { view, chatId, path }: { view: ColleagueView; chatId: string; path: string },
): boolean {
  const { security } = services;
  const { id: runId, agentId } = view.run;
  const readers = othersIn(services, chatId);
  if (readers.length === 0 || security.isMadeFor({ runId, agentId, path })) return true;
  if (readers.some(isOutsider) || security.check({ runId, agentId, capability: 'read', path }) !== 'open') return false;
  return isAskedFor(services, view, path);
}
